#pragma once

#include "engine/project/recording/format/block_format.h"
#include "engine/project/recording/format/file_window.h"
#include "engine/project/recording/reading/block_span.h"

#include <QString>

/// The raw blocks of one data file, by number. Neighbouring blocks are fetched in large reads, forwards or backwards.
/// The file may grow meanwhile. One thread at a time; any number of readers can share a file.
class BlockReader {
public:
    /// False when the file or its index cannot be opened. Rebuilds no index: `GetDataFileTimes` does that.
    bool Open(const BlockFormat& format, const QString& path);
    void Close();
    bool IsOpen() const { return m_data.IsOpen(); }

    const BlockFormat& Format() const { return m_format; }
    const QString& Path() const { return m_path; }

    /// Whole blocks, valid or not, when the file was opened or refreshed.
    std::int64_t Count() const { return m_count; }
    /// Takes in what was appended or rewritten since.
    void Refresh();

    /// Unchecked, and good until the next call. Empty for a filler and for a block that cannot be read.
    BlockBytes Block(std::int64_t number);
    /// Empty too when the block fails its check.
    BlockBytes ValidBlock(std::int64_t number);

    /// In the data file; -1 when unknown. `Count()` gives the end of the last block.
    std::int64_t Position(std::int64_t number);

    /// The first block from which on no valid block is earlier than `time`; the end when all are. Quick, but of a time
    /// that the file holds twice it finds either.
    std::int64_t FindTime(TimeValue time, BlockSpan within = {});
    /// Exactly the blocks from `from` on and before `until`, however the times run. Reads every time in `within`. An
    /// invalid block goes with the valid one before it.
    BlockSpans FindSpans(TimeValue from, TimeValue until, BlockSpan within = {});
    /// The first block that does not begin before this byte.
    std::int64_t FindPosition(std::int64_t position);

private:
    std::optional<std::int64_t> IndexedPosition(std::int64_t number);
    std::int64_t PositionAfter(std::int64_t position);

    BlockFormat m_format;
    QString m_path;
    FileWindow m_data;
    FileWindow m_index;
    std::int64_t m_count = 0;
    // The last block that had to be found without its index entry.
    std::int64_t m_walkedNumber = -1;
    std::int64_t m_walkedPosition = 0;
};
