#include "app/commands/rules/rules.h"

#include "engine/audit/audit_trail.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/thermal/project_images.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "workbench/main/window_openers.h"

namespace {

ProjectRule ShowsData(Right right)
{
    return [right](const CProject& project) { return HasDataToShow(project) && HasRight(right, project); };
}

ProjectRule AnalysesResources(Right right)
{
    return [right](const CProject& project) {
        return HasLocalData(project) && HasAnyRight({right, Right::ResourceAnalysisConfiguration}, &project);
    };
}

bool MayShowDigitalTrend(const CProject& project)
{
    return HasDataToShow(project) && HasRight(Right::GraphicDisplay, project) && CountDigitalChannels(project) > 0;
}

bool MayShowAlarmTrend(const CProject& project)
{
    return project.alarms.summary.HasAny({AlarmSummary::ActiveUnacknowledged, AlarmSummary::ActiveAcknowledged}) &&
           HasDataToShow(project) && HasRight(Right::GraphicDisplay, project);
}

bool MayShowImage(const CProject& project)
{
    return HasThermalCamera(project) && HasRight(Right::ImageWindow, project);
}

void SetLogRules()
{
    for (const CommandId id : {Cmd::EventLog, Cmd::ProjectAlarmLog})
        SetProjectRule(
            id, [](const CProject& project) { return HasLocalData(project) && HasRight(Right::LogFiles, project); });
    SetRule(Cmd::GlobalAlarmLog, [] { return CheckUserRight(Right::LogFiles) && IsDataAcquisitionServer(); });
    SetRule(Cmd::AlarmActionLog, NeedsRight(Right::LogFiles));
    SetRule(Cmd::AdministratorLog,
            [] { return Users()->IsAdministratorLoggedIn() || CheckUserRight(Right::AdminSettings); });
    SetRule(Cmd::AuditTrail, [] { return CheckUserRight(Right::AuditTrail) && TheAuditTrail().IsActive(); });
}

void SetMathematicRules()
{
    SetRule(Cmd::NewMathFile, NeedsRight(Right::NewMathFiles));
    SetRule(Cmd::Polynomials, NeedsRight(Right::Polynomials));
    SetRule(Cmd::UserFunctions, NeedsRight(Right::UserFunctions));
    SetProjectRule(Cmd::ResourceAnalyzer, AnalysesResources(Right::ResourceAnalysis));
    SetProjectRule(Cmd::ResourceReporter, AnalysesResources(Right::ResourceAnalysisReport));
    SetProjectRule(Cmd::Statistics, ShowsData(Right::Statistic));
    SetProjectRule(Cmd::RunTimeMeasurement, ShowsData(Right::RunTimeMeasurement));
    SetRule(Cmd::EditTimeMeasurement, NeedsRight(Right::EditTimeMeasurement));
}

} // namespace

void SetDisplayRules()
{
    for (const CommandId id : {Cmd::StandardTrend, Cmd::NewGraphWindow})
        SetProjectRule(id, ShowsData(Right::GraphicDisplay));
    for (const CommandId id : {Cmd::RecordedText, Cmd::NewNumericWindow})
        SetProjectRule(id, ShowsData(Right::NumericDisplay));
    for (const CommandId id : {Cmd::AnalogDigitalTrend, Cmd::NewAnalogDigitalWindow})
        SetProjectRule(id, MayShowDigitalTrend);
    SetProjectRule(Cmd::AlarmChannelTrend, MayShowAlarmTrend);
    SetProjectRule(Cmd::CompareAutoFiles, [](const CProject& project) {
        return project.settings.autoFile.IsOn() && CheckUserRight(Right::Comparison);
    });
    SetProjectRule(Cmd::RecordedProfile, ShowsData(Right::ProfileDisplay));
    SetProjectRule(Cmd::RecordedImage, MayShowImage, Lock::Ignored);
    SetProjectRule(Cmd::ReferenceFile, [](const CProject& project) {
        return HasReferenceData(project) && HasRight(UnlistedRight::ReferenceFile, project);
    });
    SetRule(
        Cmd::PlcEditor, [] { return CheckUserRight(Right::NumericDisplay, GetActiveProject().get()); }, Lock::Ignored);
    SetLogRules();
    SetMathematicRules();
}
