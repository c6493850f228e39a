#include "app/commands/commands.h"

#include "app/commands/texts.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/project/model/tables/formula_tables.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/thermal/texts.h"
#include "features/thermal/ui/profile_view.h"
#include "features/trend/ui/graph_windows.h"
#include "workbench/main/window_openers.h"

namespace {

void HandleIfRegistered(WindowKind kind, std::initializer_list<CommandId> commands,
                        const std::function<void(CProject&)>& handler)
{
    if (!TheWindowRegistry().IsRegistered(kind))
        return;
    for (const CommandId id : commands)
        HandleProjectCommand(id, handler);
}

void HandleProjectWindow(CommandId id, WindowKind kind)
{
    HandleIfRegistered(kind, {id}, [kind](CProject& project) { OpenProjectWindow(project, kind); });
}

void HandleProgramWindow(CommandId id, WindowKind kind, WindowReuse reuse = WindowReuse::BringBack)
{
    if (TheWindowRegistry().IsRegistered(kind))
        HandleCommand(id, [=] { OpenWindow({.kind = kind}, reuse); });
}

void HandleTrend(std::initializer_list<CommandId> commands, const GraphWindowOptions& options)
{
    HandleIfRegistered(WindowKind::Graph, commands,
                       [options](CProject& project) { OpenRecordedTrend(project, options); });
}

void HandleAnalysis(CommandId id, WindowKind kind)
{
    HandleIfRegistered(kind, {id}, [kind](CProject& project) {
        UpdateDataFileInfo(project, true);
        OpenProjectWindow(project, kind, WindowReuse::BringBack);
    });
}

void CreateMathFile()
{
    const RequestResult answer = ShowRequestDialog(text::ZelkMessage, text::CreatingMathFile, text::UserFunctionsButton,
                                                   text::PolynomialsButton);
    if (answer == REQ_YES)
        CreateUserFunctionFile();
    else if (answer == REQ_NO)
        CreatePolynomialFile();
}

/// Cameras with line zones have profiles of their own.
void OpenProfile(CProject& project)
{
    RequestResult kind = REQ_YES;
    if (HasLineZones(project))
        kind = ShowRequestDialog(text::ZelkMessage, text::SelectProfileType, text::ChannelProfileButton,
                                 text::ZoneProfileButton);
    if (kind == REQ_YES)
        OpenProjectWindow(project, WindowKind::Profile);
    else if (kind == REQ_NO)
        OpenZoneProfiles(project);
}

void HandleLiveWindows()
{
    HandleProjectWindow(Cmd::TextWindow, WindowKind::Text);
    HandleProjectWindow(Cmd::TrendWindow, WindowKind::Trend);
    HandleProjectWindow(Cmd::LongTermTrendWindow, WindowKind::LongTermTrend);
    HandleProjectWindow(Cmd::SoloWindow, WindowKind::Solo);
    HandleProjectWindow(Cmd::BarWindow, WindowKind::Bar);
    HandleIfRegistered(WindowKind::Profile, {Cmd::ProfileWindow}, OpenProfile);
    HandleIfRegistered(WindowKind::Thermal, {Cmd::ImageWindow},
                       [](CProject& project) { OpenLiveImageWindow(project, false); });
    HandleProgramWindow(Cmd::AlarmWindow, WindowKind::AlarmOnline);
    HandleProgramWindow(Cmd::DeviceConfiguration, WindowKind::DeviceManager);
}

void HandleRecordedWindows()
{
    HandleTrend({Cmd::StandardTrend, Cmd::NewGraphWindow}, {});
    HandleTrend({Cmd::AnalogDigitalTrend, Cmd::NewAnalogDigitalWindow}, {.withDigitalScreen = true});
    HandleTrend({Cmd::AlarmChannelTrend}, {.windowKind = GraphWindowKind::AlarmGraph});
    HandleIfRegistered(WindowKind::Graph, {Cmd::CompareAutoFiles}, CompareAutoFileRecords);
    HandleIfRegistered(WindowKind::Numeric, {Cmd::RecordedText, Cmd::NewNumericWindow},
                       [](CProject& project) { OpenRecordedNumeric(project); });
    HandleIfRegistered(WindowKind::Numeric, {Cmd::ReferenceFile}, [](CProject& project) {
        OpenProjectWindow(project, WindowKind::Numeric, WindowReuse::AlwaysNew, NumericRequest{.referenceFile = true});
    });
    HandleIfRegistered(WindowKind::OfflineProfile, {Cmd::RecordedProfile},
                       [](CProject& project) { OpenRecordedProfile(project); });
    HandleIfRegistered(WindowKind::ThermalReplay, {Cmd::RecordedImage}, OpenRecordedImage);
    HandleIfRegistered(WindowKind::EventLog, {Cmd::EventLog}, OpenEventLog);
    HandleProjectWindow(Cmd::ProjectAlarmLog, WindowKind::AlarmHistory);
    HandleProgramWindow(Cmd::GlobalAlarmLog, WindowKind::AlarmHistory, WindowReuse::AlwaysNew);
}

} // namespace

void HandleDisplayCommands()
{
    HandleLiveWindows();
    HandleRecordedWindows();
    HandleIfRegistered(WindowKind::Statistics, {Cmd::Statistics},
                       [](CProject& project) { OpenStatisticsWindow(project, {}, WindowReuse::AlwaysNew); });
    HandleAnalysis(Cmd::ResourceAnalyzer, WindowKind::AnalysisManager);
    HandleAnalysis(Cmd::ResourceReporter, WindowKind::ReportManager);
    HandleCommand(Cmd::NewMathFile, CreateMathFile);
}
