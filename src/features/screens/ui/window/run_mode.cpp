#include "features/screens/ui/window/status_window_bar.h"

#include "common/connector.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/time/clock.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/user_access.h"
#include "features/batch/session/batch_remote_link.h"
#include "features/consumption/ui/ra_view.h"
#include "features/screens/button_actions.h"
#include "features/screens/texts.h"
#include "features/screens/ui/window/item_windows.h"
#include "features/screens/ui/window/status_view.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/main/window_openers.h"
#include "workbench/main/window_requests.h"
#include "workbench/texts.h"

#include <QGuiApplication>
#include <QScopeGuard>

namespace {

/// The only action of an event.
constexpr int Selected = 1;

bool TakesInput(const SWActionInfo& action)
{
    return action.ButtonKind() == SWButtonAction::InputAnalog || action.ButtonKind() == SWButtonAction::InputRegister;
}

std::optional<float> AskOutputValue()
{
    const QString entry = ShowInputWindow({.caption = text::EnterOutputValue}).value_or(QString()).trimmed();
    if (entry.isEmpty())
        return std::nullopt;
    bool isNumber = false;
    const double value = ParseFloatValue(entry, &isNumber);
    if (isNumber && std::ranges::any_of(entry, [](QChar letter) { return letter.isDigit(); }))
        return static_cast<float>(value);
    ServiceMessage(text::InvalidInput);
    return std::nullopt;
}

void ConfigureBatch(const CProject& project)
{
    const int unit = project.batch.unitIndex;
    if (unit < 0)
        return;
    if (!project.IsRemoteView()) {
        if (Connected<BatchSession>().IsActive())
            Connected<BatchSession>().ConfigureUnitBatch(unit);
    } else if (CheckUserRight(Right::SetupBatch, &project)) {
        // The input masks are those of the server's session.
        const int server = project.remote.serverConnection;
        if (!Connected<BatchSession>().IsLoaded())
            Connected<RemoteClient>().ConnectToRemoteBatchSession(server);
        if (Connected<BatchSession>().RemoteConnection() == server && Connected<BatchSession>().HasUnit(unit))
            Connected<BatchRemoteLink>().ConfigureUnit(server, unit);
    }
}

void OpenStatistics(const SWActionInfo& action, CProject& project)
{
    StatisticsRequest request;
    const StatisticPrintOptions options = StatisticOptionsOf(action);
    request.settings.switches = options;
    for (const int number : options.channels) {
        if (options.selectedChannels && project.channels.Find(number))
            request.settings.channels.push_back(number - 1);
    }
    Connected<ProjectViews>().ActivateBaseWindow(project);
    OpenStatisticsWindow(project, request, WindowReuse::AlwaysNew);
}

void OpenAnalysis(const SWActionInfo& action, CProject& project)
{
    if (action.names.isEmpty() || !FindAnalysis(project, action.names.front()))
        return;
    AnalysisTimeChoice choice = AnalysisTimeChoice::Of(action);
    if (!choice.fixed) {
        TimeValue end = choice.time = GetLocalTimeSeconds();
        if (!RunTimeDialog(choice.time, end, {.flags = TimeDialogFlag::SinglePoint}))
            return;
    }
    OpenRAWindow(project, {.name = action.names.front(), .time = choice.time});
}

void JumpToPage(StatusWindowBar& bar, int handle, const QStringList& names)
{
    SWCmdArrayInfo* list = bar.FindCommandList(handle);
    if (!list || names.isEmpty())
        return;
    if (const auto page = std::ranges::find(list->pages, names.front(), &SWPageInfo::name); page != list->pages.end())
        bar.SelectPage(*list, static_cast<int>(page - list->pages.begin()));
}

/// The actions are a copy, since any of them may remove the button.
void ExecuteButtonActions(StatusWindowBar& bar, int handle, std::vector<SWActionInfo> actions, CProject& project)
{
    const ProjectUse use(project);
    for (const SWActionInfo& action : actions) {
        switch (action.ButtonKind()) {
        case SWButtonAction::JumpPage:
            JumpToPage(bar, handle, action.names);
            break;
        case SWButtonAction::ConfigBatch:
            ConfigureBatch(project);
            break;
        case SWButtonAction::Statistic:
            OpenStatistics(action, project);
            break;
        case SWButtonAction::ResourceAnalysis:
            OpenAnalysis(action, project);
            break;
        case SWButtonAction::LogEvent:
            Connected<ProjectViews>().ActivateBaseWindow(project);
            TheCommandRegistry().Execute(Cmd::LogUserEvent);
            break;
        default:
            RunButtonAction(action, project);
        }
    }
}

void ApplySliderPosition(const SWCmdArrayInfo& list, const SWCommandInfo& command)
{
    const auto* slider = dynamic_cast<SWSlider*>(command.window.get());
    if (const std::shared_ptr<CProject> project = list.owner.lock(); project && slider)
        RunSliderActions(command.actions, slider->ScaledValue(), *project);
}

} // namespace

void StatusWindowBar::RaiseEvent(int handle, int info) const
{
    Connected<StatusWindowEvents>().RaiseStatusWindowEvent({handle, Selected, info, 0});
}

void StatusWindowBar::EnableOperableItems()
{
    for (const SWCmdArrayInfo& list : m_lists) {
        for (const SWCommandInfo& command : list.commands) {
            if (command.window && (command.type == SWItemType::Button || command.type == SWItemType::Slider))
                command.window->setEnabled(MayOperate(command.accessGroups, list.owner.lock().get()));
        }
    }
}

SWCommandInfo* StatusWindowBar::FindOperableCommand(int handle, int id)
{
    SWCommandInfo* command = IsEditing() ? nullptr : FindCommand(handle, id);
    if (!command || MayOperate(command->accessGroups, FindCommandList(handle)->owner.lock().get()))
        return command;
    EnableOperableItems();
    return nullptr;
}

void StatusWindowBar::OnButtonClicked(int handle, int id)
{
    SWCommandInfo* command = FindOperableCommand(handle, id);
    if (!command)
        return;
    if (!command->ownActions)
        return RaiseEvent(id, 0);
    // A dialog that the button opens would take the release of the mouse from it.
    const QPointer button = static_cast<SWButton*>(command->window.get());
    const QScopeGuard release([button] {
        if (button && !QGuiApplication::mouseButtons())
            button->setDown(false);
    });

    if (std::ranges::any_of(command->actions, TakesInput)) {
        const std::optional<float> value = AskOutputValue();
        // Meanwhile the user may have been logged out, or the screen closed.
        command = FindOperableCommand(handle, id);
        if (!value || !command)
            return;
        for (SWActionInfo& action : command->actions) {
            if (TakesInput(action))
                action.value = *value;
        }
    }
    if (const std::shared_ptr<CProject> project = FindCommandList(handle)->owner.lock())
        ExecuteButtonActions(*this, handle, command->actions, *project);
}

void StatusWindowBar::OnSliderMoved(int handle, int id)
{
    if (const SWCommandInfo* command = FindOperableCommand(handle, id))
        ApplySliderPosition(*FindCommandList(handle), *command);
}

void StatusWindowBar::ApplyListSliders(const SWCmdArrayInfo& list)
{
    for (const SWCommandInfo& command : list.commands)
        ApplySliderPosition(list, command);
}

void StatusWindowBar::OnPageTabChosen(int position)
{
    if (m_edited) {
        m_edited->onPageChosen(position);
    } else if (SWCmdArrayInfo* list = ListOfPageTabs()) {
        const auto page = std::ranges::find(list->pages, position, &SWPageInfo::tabPosition);
        if (page != list->pages.end())
            SelectPage(*list, static_cast<int>(page - list->pages.begin()));
    }
    RaiseEvent(StatusWindowEvents::PageTabs, position + 1);
}

void StatusWindowBar::OnClick(QPoint point)
{
    if (IsEditing())
        return;
    if (!m_view.ProjectTabs().isHidden())
        return ActivateProjectOfTab(m_view.ProjectTabs().currentIndex());
    for (const SWCmdArrayInfo& list : m_lists) {
        const auto isHit = [&](const SWCommandInfo& command) {
            return command.page == list.currentPage && command.Bounds().contains(point);
        };
        if (const auto project = list.owner.lock(); project && std::ranges::any_of(list.commands, isHit))
            return Connected<ProjectViews>().ActivateBaseWindow(*project);
    }
}
