#define OS_UNIT "drv_cdrvguiimpl"
// Until the channel is built: no settings program ever runs.

#include "drv/gui/drv_cdrvguiimpl.h"

CDrvGuiImpl::CDrvGuiImpl(CDriver*) {}
CDrvGuiImpl::~CDrvGuiImpl() = default;
int CDrvGuiImpl::Action(EDRVGUIACTION, CDrvGuiBase*)
{
    return 0;
}
void CDrvGuiImpl::InterfaceLock(const char*) {}
void CDrvGuiImpl::InterfaceUnlock(const char*) {}

void CDrvGuiImpl::MessageManager(EDEVDLG, EDEVMSG, const char*, int, EDEVBUTTONS, EDBINFOBUTTON* answer)
{
    if (answer)
        *answer = DB_INFOBUTTON_CANCEL;
}
