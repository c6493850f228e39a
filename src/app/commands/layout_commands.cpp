#include "app/commands/commands.h"

#include "app/commands/rules/rules.h"
#include "common/connector.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "platform/code_page.h"

namespace {

/// Other instances may have changed the machine's layouts.
WindowLayouts& FreshLayouts()
{
    Connected<WindowLayouts>().LoadMachineWindowLayouts(false);
    return Connected<WindowLayouts>();
}

void DeleteMachineLayout(LayoutList list)
{
    const QString file = FreshLayouts().SelectAndDeleteLayout(list, nullptr);
    if (!file.isEmpty() && IsServiceClient())
        Connected<RemoteClient>().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_WINDOW_LAYOUTS,
                                                     {.value = list == LayoutList::Common, .text = ToStoredText(file)});
}

} // namespace

void HandleLayoutCommands()
{
    if (!IsConnected<WindowLayouts>())
        return;
    using enum LayoutList;
    HandleProjectCommand(Cmd::SaveWindowLayout,
                         [](CProject& project) { Connected<WindowLayouts>().SaveCurrentLayout(Project, &project); });
    HandleProjectCommand(Cmd::SelectWindowLayout,
                         [](CProject& project) { Connected<WindowLayouts>().SelectAndShowLayout(Project, &project); });
    HandleProjectCommand(Cmd::DeleteWindowLayout, [](CProject& project) {
        Connected<WindowLayouts>().SelectAndDeleteLayout(Project, &project);
    });
    HandleProjectCommand(Cmd::WindowLayoutSettings,
                         [](CProject& project) { Connected<WindowLayouts>().OpenWindowLayoutSettings(&project); });
    HandleProjectCommand(Cmd::SaveCommonLayout,
                         [](CProject& project) { FreshLayouts().SaveCurrentLayout(Common, &project); });
    HandleCommand(Cmd::DeleteCommonLayout, [] { DeleteMachineLayout(Common); });
    HandleCommand(Cmd::CommonLayoutSettings, [] { FreshLayouts().OpenWindowLayoutSettings(nullptr); });
    HandleCommand(Cmd::SaveMultiProjectLayout, [] { FreshLayouts().SaveCurrentLayout(MultiProject, nullptr); });
    HandleCommand(Cmd::SelectMultiProjectLayout, [] { FreshLayouts().SelectAndShowLayout(MultiProject, nullptr); });
    HandleCommand(Cmd::DeleteMultiProjectLayout, [] { DeleteMachineLayout(MultiProject); });
}
