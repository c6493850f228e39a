#pragma once

#include "common/flags.h"
#include "engine/project/recording/reading/block_span.h"

#include <QString>
#include <vector>

class CProject;

enum class CopyFlag : unsigned {
    NoCancel = 0x1,
    Append = 0x2,
    NoBusyWindow = 0x4,
    NoIndex = 0x8, ///< more is to follow: the caller builds the index
    Quiet = 0x10,  ///< a failure is not reported
};

enum class CopyResult {
    Failed = 0,
    Copied = 1,
    Cancelled = 2,
};

struct RangeCopy {
    QString sourceFile;
    QString targetFile;
    BlockSpan blocks = {};
    /// For each channel of the target, by position, the number of its source channel. Empty: blocks pass unchanged.
    std::vector<int> sourceChannels = {};
    Flags<CopyFlag> flags = {};
};

/// Copies blocks from a file of one project into a file of another, whose index follows. A cancelled copy keeps the
/// blocks that were written; a failed one is reported and leaves the target as it was. Any thread.
CopyResult CopyDataRange(const CProject& source, const CProject& target, const RangeCopy& copy);
