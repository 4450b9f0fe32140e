// Sends dialogs to the settings program and collects the button that the user presses.
// MessageManager builds and sends one message; if the caller passes a place for the answer, it
// then blocks in TestInfoBox until a press arrives. Presses come in through
// DispatcherMessageCleared and DispatcherDialogCleared, which both end in NoteAnswer, and four
// m_blRequestInfo flags carry them to the waiting thread. MessageManager sends nothing while
// m_visible is false, and m_dialogs holds one bit per open dialog.
#define OS_UNIT "drv_cdrvguiimpl"
// Dialogs and message boxes that the settings program shows for the driver, and the user's answers.

#include <algorithm>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"

namespace {

struct GuiDialog {
    EDEVDLG kind;
    std::string_view word;
};
constexpr GuiDialog kGuiDialogs[] = {
    {DEV_DLG_CALIBRATE, "calibrate"},
    {DEV_DLG_DIAGNOSTIC, "diagnostic"},
    {DEV_DLG_FIRMWAREDOWNLOAD, "firmwaredownload"},
    {DEV_DLG_MESSAGE, "message"},
    {DEV_DLG_POWERUP, "powerup"},
    {DEV_DLG_SCANNING, "scanning"},
    {DEV_DLG_DEVICESELECTION, "deviceselection"},
};

const char* GuiButtonWords(EDEVBUTTONS buttons)
{
    // DEV_BUTTONS_NONE falls to the default, so the message then carries an empty button list.
    switch (buttons) {
    case DEV_BUTTONS_OK: return "ok";
    case DEV_BUTTONS_OKCANCEL: return "ok,cancel";
    case DEV_BUTTONS_YESNO: return "yes,no";
    default: return "";
    }
}

}  // namespace

void CDrvGuiImpl::MessageManager(EDEVDLG dialog, EDEVMSG message, const char* text, int number, EDEVBUTTONS buttons,
                                 EDBINFOBUTTON* answer)
{
    // Set before the early return below, so a caller whose dialog is never shown reads Cancel and
    // not an unset value.
    if (answer)
        *answer = DB_INFOBUTTON_CANCEL;
    const GuiDialog* const known = std::ranges::find(kGuiDialogs, dialog, &GuiDialog::kind);
    if (!m_visible || IsOver() || known == std::end(kGuiDialogs))
        return;
    // The kind is the bit number: a dialog of kind 3 owns bit 8. DEV_MSG_DONE clears that bit, any
    // other message sets it.
    if (message == DEV_MSG_DONE)
        m_dialogs &= ~(1U << dialog);
    else
        m_dialogs |= 1U << dialog;
    // Must come before the send: a leftover press would end the wait at once, and clearing later
    // could wipe out a quick answer to this very dialog.
    if (answer)
        Announce([&] { ClearAnswers(); });  // of a dialog that nobody waited for

    DrvGuiReply task;  // the calling thread may be in the middle of a reply
    task.Begin(0);
    task.Open("message");
    task.Plain("dialogtype", known->word);
    task.Number("message", message);
    task.Cdata("text", text && text[0] ? m_database->LabelGet(text, text, -1) : "");
    task.Number("number", number);
    task.Plain("buttons", GuiButtonWords(buttons));
    task.Close("message");
    task.End();
    SendToGui(task);
    if (answer)
        *answer = TestInfoBox();
}

void CDrvGuiImpl::MessageManagerClear(EDEVDLG dialog)
{
    MessageManager(dialog, DEV_MSG_DONE, nullptr, 0, DEV_BUTTONS_NONE, nullptr);
}

void CDrvGuiImpl::MessageManagerAndWaitForOk(EDEVDLG dialog, EDEVMSG message, const char* text)
{
    // The answer is dropped; passing its address is what makes MessageManager wait.
    EDBINFOBUTTON answer;
    MessageManager(dialog, message, text, 0, DEV_BUTTONS_OK, &answer);
}

bool CDrvGuiImpl::HasAnswer() const
{
    return m_blRequestInfoOkPressed || m_blRequestInfoCancelPressed || m_blRequestInfoYesPressed || m_blRequestInfoNoPressed;
}

void CDrvGuiImpl::ClearAnswers()
{
    m_blRequestInfoOkPressed = m_blRequestInfoCancelPressed = m_blRequestInfoYesPressed = m_blRequestInfoNoPressed = false;
}

EDBINFOBUTTON CDrvGuiImpl::TestInfoBox()
{
    Await([&] { return HasAnswer(); });
    ReleaseButtons();
    const std::lock_guard lock(m_mutex);
    // Cancel wins over the other flags, so Cancel and OK pressed together give Cancel. A wait that
    // ended with no flag set also counts as Cancel. Yes is returned as OK.
    const EDBINFOBUTTON answer = m_blRequestInfoCancelPressed || !HasAnswer()            ? DB_INFOBUTTON_CANCEL
                                 : m_blRequestInfoOkPressed || m_blRequestInfoYesPressed ? DB_INFOBUTTON_OK
                                                                                         : DB_INFOBUTTON_NO;
    // Done under the same lock as the read, so that the press is used up once.
    ClearAnswers();
    return answer;
}

// An unknown button counts as Cancel.
void CDrvGuiImpl::NoteAnswer(const std::string& button)
{
    bool& pressed = button == "ok"    ? m_blRequestInfoOkPressed
                    : button == "yes" ? m_blRequestInfoYesPressed
                    : button == "no"  ? m_blRequestInfoNoPressed
                                      : m_blRequestInfoCancelPressed;
    // Comparing addresses tells whether the fallback was chosen; a real "cancel" lands on the same
    // flag but is not logged.
    if (&pressed == &m_blRequestInfoCancelPressed && button != "cancel")
        OsLogError("Unrecognized button...<%s>", button.c_str());
    // An earlier unread press is only logged. Its flag stays set beside the new one, and
    // TestInfoBox decides between them.
    Announce([&] {
        if (HasAnswer())
            OsLogDebug("Info button press when we aleady have one in the queue...ok:%d cancel:%d yes:%d no:%d",
                       m_blRequestInfoOkPressed, m_blRequestInfoCancelPressed, m_blRequestInfoYesPressed,
                       m_blRequestInfoNoPressed);
        pressed = true;
    });
}

int CDrvGuiImpl::DispatcherMessageCleared(COsXml* request, long long reply)
{
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    const std::string button = DrvContent(DrvGuiChildren(request), "button");
    if (button.empty())
        OsLogError("No button named...");
    // A missing button becomes "cancel" here, so NoteAnswer does not log it a second time as
    // unrecognized.
    NoteAnswer(button.empty() ? "cancel" : button);
    return 0;
}

int CDrvGuiImpl::DispatcherDialogCleared(COsXml* request, long long reply)
{
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    const std::vector<DrvElement> arguments = DrvGuiChildren(request);
    const std::string type = DrvContent(arguments, "dialogtype");
    const GuiDialog* const known = std::ranges::find(kGuiDialogs, type, &GuiDialog::word);
    if (known != std::end(kGuiDialogs))
        m_dialogs &= ~(1U << known->kind);
    else
        OsLogError("Unexpected dialog...<%s>", type.c_str());
    NoteAnswer(DrvContent(arguments, "button"));
    return 0;
}

int CDrvGuiImpl::DispatcherUiReady(COsXml*, long long reply)
{
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    Announce([&] { m_blRequestUiReady = true; });
    return 0;
}

int CDrvGuiImpl::DispatcherUiVisible(COsXml*, long long reply)
{
    // Must be set before the offline message below, because MessageManager returns early while
    // m_visible is false.
    m_visible = true;
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    if (m_dev->GetDeviceStatus() != kDevAllOnline)
        MessageManager(DEV_DLG_SCANNING, DEV_MSG_DEVICEOFFLINE, nullptr, 0, DEV_BUTTONS_NONE, nullptr);
    return 0;
}
