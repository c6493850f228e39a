#pragma once

class CProject;

/// Whether another program has given the project other stored channels since it was opened here, and recorded with
/// them. Fixed blocks do not say what they hold, so the blocks of both would make one unreadable file. GUI thread.
bool IsRecordedWithOtherChannels(const CProject& project);
