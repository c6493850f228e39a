#pragma once

// The work that other threads leave to the main tick through a project's job words. GUI thread; needs no windows.

#include "common/flags.h"
#include "engine/project/model/project_flags.h"

class CProject;

/// Whether some of those bits are set that cannot wait until the tick has rested. Any thread.
bool HasJobsForMainTick(const CProject& project);

/// Does the jobs whose bits are set. The last of them may close the project.
void ProcessFileFlags(CProject& project);

/// Sets the bits in every document and has them served at once.
void RunJobOnAllProjects(Flags<ProjectJob> jobs);

/// The projects' share of one main tick: `ProcessFileFlags` and `RunScheduledJobs` for every document.
void RunProjectTick();
