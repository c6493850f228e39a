#pragma once

#include "common/time/time_value.h"
#include "engine/project/model/settings/automation_settings.h"
#include "engine/project/model/settings/screen_design.h"
#include "engine/settings/users/users.h"

#include <QUuid>

#include <optional>

// What the buttons and sliders of a process screen do without a window. GUI thread.

class CProject;

/// Carries out an action of the kinds up to `StopProject` here, for a button or for a remote client. Outputs,
/// registers and projects that do not exist are passed over. The audit trail names `user`, or else the logged-in one.
void ExecuteButtonAction(const SWActionInfo& action, const QUuid& projectGuid, const LoginInfo& user = {});
/// The same for a button of this project; the action of a remote view goes to its server.
void RunButtonAction(const SWActionInfo& action, CProject& project);
void RunSliderActions(const std::vector<SWActionInfo>& actions, float value, CProject& project);

/// Whether the logged-in user is in one of these access groups, or there is none.
bool MayOperate(int accessGroups, const CProject* project);

/// A formula in which X stands for an entered number.
bool IsInputFormula(const QString& formula, const CProject& project);

/// The options of a `Statistic` action.
StatisticPrintOptions StatisticOptionsOf(const SWActionInfo& action);
void StoreStatisticOptions(SWActionInfo& action, const StatisticPrintOptions& options);

/// The options of a `ResourceAnalysis` action.
struct AnalysisTimeChoice {
    bool fixed = false; ///< else the user is asked
    TimeValue time = 0;

    static AnalysisTimeChoice Of(const SWActionInfo& action);
    QString ToText() const;
};
