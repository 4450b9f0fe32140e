#pragma once
// One command for a scanner module: a task of its own with one element and its arguments. Only the files of CDevDevice
// include this.

#include "dev/module/dev_cdevdevice.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

// For the replies to commands of other threads than the front end's, which may be using the settings.
inline constexpr bool kDevSettingsStay = true;

inline const char* DevBool(bool value)
{
    return value ? "true" : "false";
}

//     DevCommand command(this, "setupend");
//     if (!command)
//         return DEV_STS_FAIL;
//     command->AddArgument("cancel", DevBool(cancel));
//     return command.Send(firmware, m_database);
class DevCommand {
public:
    // With an inner name that command stands inside the first one. Room: bytes of a ready-made text that will be added.
    // A host that was made without a database sends nothing.
    DevCommand(CDevDevice* host, const char* name, const char* inner = nullptr, size_t room = 0)
        : m_host(host),
          m_task(host->GetDatabase() ? OsNew<COsXmlTask>(nullptr, static_cast<uint32_t>(kDevTaskBytes + room)) : nullptr)
    {
        if (!m_task) {
            OsLogError("OsMemNew failed...");
            return;
        }
        Restart(name, inner);
    }
    ~DevCommand() { OsDelete(m_task); }
    DevCommand(const DevCommand&) = delete;
    DevCommand& operator=(const DevCommand&) = delete;

    explicit operator bool() const { return m_task != nullptr; }
    COsXmlTask* operator->() const { return m_task; }

    // Another command in the same task.
    void Restart(const char* name, const char* inner = nullptr)
    {
        m_name = name;
        m_inner = inner;
        m_task->Clear();
        m_task->StartTask(0, 0, nullptr, nullptr);
        if (name)
            m_task->StartCommand(name, 1);
        if (inner)
            m_task->StartCommand(inner, 2);
    }

    // The finished task, or null when something didn't fit: half a command must not reach the scanner.
    COsXmlTask* Finish()
    {
        if (m_inner)
            m_task->FinalizeCommand(m_inner);
        if (m_name)
            m_task->FinalizeCommand(m_name);
        m_task->FinalizeTask();
        if (!m_task->IsError(true))
            return m_task;
        OsLogError("<%s> doesn't fit its task...", m_name ? m_name : "");
        return nullptr;
    }

    const char* Exchange(EDBID_FIRMWARE firmware)
    {
        COsXmlTask* const task = Finish();
        return task ? m_host->ScannerEntry(firmware, task) : nullptr;
    }

    EDEVSTS Send(EDBID_FIRMWARE firmware, const DpContext& context)
    {
        const char* const reply = Exchange(firmware);
        return m_host->Dispatch(reply, context, false, firmware);
    }

private:
    CDevDevice* m_host;
    COsXmlTask* m_task;
    const char* m_name = nullptr;
    const char* m_inner = nullptr;
};
