#pragma once

#include "common/flags.h"

#include <QHash>
#include <QVariant>

#include <array>
#include <optional>

class CProject;
struct TimerInfo;

enum class SelectionTarget : unsigned {
    RunningProjects = 0x1,
    IdleProjects = 0x2,
    Script = 0x4,
};

/// What scripts share with each other and with the windows, for as long as the program runs. GUI thread only.
class ScriptState {
public:
    /// Names are compared without regard to case. True when the variable is new; an empty name is ignored.
    bool SetGlobalVariable(const QString& name, const QVariant& value);
    std::optional<QVariant> GetGlobalVariable(const QString& name) const;

    /// Something was selected in a window: notes the values and runs the scripts of `selectionTargets`.
    void RaiseSelectionEvent(const std::array<int, 4>& values);
    const std::array<int, 4>& SelectionValues() const { return m_selectionValues; }

    Flags<SelectionTarget> selectionTargets = SelectionTarget::RunningProjects;
    QString selectionScript;

private:
    QHash<QString, QVariant> m_variables;
    std::array<int, 4> m_selectionValues{};
};

ScriptState& TheScriptState();

/// The seconds on a stop watch, by the clock of the measurement thread.
double GetTimeMeasurementElapsed(const TimerInfo& timer);

/// What web pages add to the time for which the project has been measuring, in seconds. Any thread.
double GetTimeCounterOffset(const CProject& project);
void SetTimeCounterOffset(const CProject& project, double seconds);

/// Returns once that run has left the script queue. Never on the GUI thread, which has to run it.
void WaitForScriptRun(int runNumber);
