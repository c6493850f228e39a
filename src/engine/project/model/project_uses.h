#pragma once

class CProject;
class ProjectUse;

/// Says that the use, whichever thread has begun it, is for work that the GUI thread will do. Any thread.
void LeaveToGuiThread(const ProjectUse& use);

/// How many uses of the project are for work of other threads than the GUI thread, and so can end while that one waits.
/// Any thread.
int CountUsesOfOtherThreads(const CProject& project);
