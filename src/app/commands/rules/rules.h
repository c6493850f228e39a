#pragma once

// When each command of the main window may run. A rule is computed afresh every time and reads nothing from the disk.
// GUI thread only.

#include "engine/settings/users/rights.h"
#include "toolkit/menus/command_ids.h"

#include <initializer_list>

class CProject;

/// Rights that the catalogue does not offer: only administrators hold them, or a directory group that names them.
struct UnlistedRight {
    static constexpr Right Configuration{207};
    static constexpr Right MemoryCard{241};
    static constexpr Right ReferenceFile{304};
    static constexpr Right AdditionalHardware{640};
};

void SetProjectRules();
void SetAcquisitionRules();
void SetDisplayRules();
/// Of the Configuration, Extras and Window menus.
void SetProgramRules();
void SetBatchRules();

// Setting a rule.
enum class Lock {
    Applies,
    Ignored
};
using ProjectRule = std::function<CommandState(const CProject&)>;

void SetRule(CommandId id, CommandRule rule, Lock lock = Lock::Applies);
/// Disabled without an active project.
void SetProjectRule(CommandId id, ProjectRule rule, Lock lock = Lock::Applies);
CommandRule NeedsRight(Right right);

// The conditions.
/// A long command runs, a trend redraws in steps, or the program is not ready.
bool IsCommandLocked();
bool HasRight(Right right, const CProject& project);
bool HasAnyRight(std::initializer_list<Right> rights, const CProject* project = nullptr);
/// A companion changes projects only while the service is in its normal state, unless master control is on.
bool IsServiceReadyForProjects();
/// Another project may be opened beside those that run.
bool MayOpenAnotherProject();
bool AreProjectsRunning();
bool IsMeasuringOnServer(const CProject& project);
/// Always true for a local project.
bool HasLocalData(const CProject& project);
bool HasDataToShow(const CProject& project);
bool HasReferenceData(const CProject& project);
/// Never saved, or open in the configuration window or the process-screen editor.
bool IsBeingEdited(const CProject& project);
