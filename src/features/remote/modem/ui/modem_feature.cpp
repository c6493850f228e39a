#include "features/remote/modem/ui/modem_feature.h"

#include "common/system/gui_call.h"
#include "features/remote/modem/ui/remote_dialog.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

#include <QApplication>

namespace {

std::weak_ptr<RemoteControl> registeredControl;

void OpenPhoneBook()
{
    if (const std::shared_ptr<RemoteControl> control = registeredControl.lock())
        OpenConnectionDialog(*control);
}

} // namespace

std::shared_ptr<void> RegisterModemConnection()
{
    const auto control = std::make_shared<RemoteControl>();
    registeredControl = control;
    // The book opens by itself to show that the call has ended.
    control->onHungUp = [] { PostToGuiThread(*qApp, [] { TheCommandRegistry().Execute(Cmd::RemoteConnection); }); };
    TheCommandRegistry().Application().Handle(Cmd::RemoteConnection, OpenPhoneBook);
    return control;
}

bool IsModemConnectionActive()
{
    const std::shared_ptr<RemoteControl> control = registeredControl.lock();
    return control && control->AnyConnectionActive();
}
