#pragma once

#include "engine/project/math/formula_channel.h"
#include "engine/project/model/state/math_state.h"

// Compiling the formulas of a project, and resetting their state.

class CProject;

/// Compiles and checks every formula, loads the functions and polynomials that they call, and builds the prepared
/// set; also resolves the channels' alarm references. Stops at the first faulty formula, tells the user, and leaves
/// `ProjectState::MathNotReady` set. `quiet` keeps silent about missing files only. GUI thread, or whichever thread
/// has the project to itself. A running measurement keeps its formulas until `CopyMathState`.
bool InitMath(CProject& project, bool quiet = false);

/// Whether the channel has no values for now, as they would be computed by formulas that could not be prepared.
bool LacksFormula(const CProject& project, int number);

/// Gives the running set the prepared formulas and fresh records. The running registers stay. Any thread.
void CopyMathState(CProject& project);

/// Starts the running set's functions anew, except for the totalizers and the `scriptRegisters`. Any thread.
void ResetMathFunctions(CProject& project);
/// The same where the next file begins, but recorded controllers go on. Any thread that may read the settings.
void RestartMathForNextFile(CProject& project);

/// The clock was set by `jump` seconds: running means, windows, timers and controllers go on as if it had not
/// been. Intervals stay with the calendar. Any thread.
void ShiftMathTimes(CProject& project, double jump);
/// The same for a set alone: a reader's, where the recording shows that the clock was set.
void ShiftMathTimes(MathStateSet& set, double jump);

/// The next scan is the first after a pause, which controllers must not integrate.
void ResumeControllers(MathStateSet& set);

/// Before recorded data is evaluated from `time` on: for a reader's own set and channels.
void ResetMathState(MathStateSet& set, RecordedChannels& channels, TimeValue time, bool resetTotalizers);

/// Copies what a checkpoint holds, in either direction: all but the samples of SM and SD and the PID records.
/// Copies nothing, and gives false, when the target belongs to other formulas.
bool CopyCheckpointState(const MathStateSet& source, MathStateSet& target);

/// Sets a register (0-based) of the running measurement and has the status window recomputed. Any thread.
void SetRegister(CProject& project, int index, double value);

/// The number that a quoted text, given with its quotes, stands for in formulas. Any thread.
int AddFormulaText(CProject& project, const QString& token);
