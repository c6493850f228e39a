#pragma once

class CProject;

/// How many uses of the project have begun on another thread than the GUI thread, and so can end while that one waits.
/// Any thread.
int CountUsesOfOtherThreads(const CProject& project);
