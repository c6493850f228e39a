#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"
#include "engine/project/model/scan_layout.h"
#include "engine/project/model/settings/recording_settings.h"

#include <cstdint>
#include <optional>
#include <span>

// The bytes of data files: blocks and index entries. Any thread; nothing here allocates or touches a file.
//
//   fixed block          time field | a value slot for each stored channel | CRC, with the option
//   changed-value block  time field | 0 | channel count (2) | presence bits | a value slot for each set bit | CRC
//   index entry          time field | 0 | position of the block (8) | CRC

class CProject;
class QString;

using BlockBytes = std::span<const std::uint8_t>;
using WritableBlock = std::span<std::uint8_t>;

inline constexpr int BlockCrcSize = 2;

/// All that is needed to read or write the blocks of one file. A plain value.
struct BlockFormat {
    IndexType indexType = IndexType::Double;
    bool changedValues = false;
    bool hasCrc = true;   ///< the project's option; a changed-value block carries a CRC in any case
    bool checkCrc = true; ///< the option, unless files are to be read whatever their CRC
    int blockLength = 0;  ///< of a fixed block, or of the longest changed-value block
    int channelCount = 0; ///< stored channels

    // Not 0 only inside a batch file.
    std::int64_t dataOffset = 0;
    std::int64_t indexOffset = 0;
    std::int64_t indexLength = 0;

    int TimeFieldSize() const { return GetValueStorageSize(indexType); }
    /// Of a changed-value block, up to its presence bits.
    int HeaderSize() const { return TimeFieldSize() + 1 + static_cast<int>(sizeof(std::uint16_t)); }
    int IndexEntryLength() const { return TimeFieldSize() + 1 + static_cast<int>(sizeof(std::int64_t)) + BlockCrcSize; }
};

/// Needs the scan layout. Takes no lock.
BlockFormat GetBlockFormat(const CProject& project);
/// The same for one of the project's files: only ".dat", ".baf" and ".zm" files hold changed-value blocks, and
/// reference files begin at their first byte.
BlockFormat GetBlockFormat(const CProject& project, const QString& path);

/// Writes the time field. `DecodeBlockTime` (engine/project/scan/time_base.h) reads it.
void EncodeBlockTime(IndexType type, WritableBlock block, TimeValue time, Flags<BlockFlag> flags = {});

/// Puts the CRC of all bytes before them into the last two.
void StoreBlockCrc(WritableBlock block);
bool HasValidCrc(BlockBytes block);
/// Renews the CRC of a block that was built or changed, if its format has one. `block` may be longer than the block.
void SealBlock(const BlockFormat& format, WritableBlock block);

/// Fixed blocks with a four-byte time are never checked.
bool IsCrcChecked(const BlockFormat& format);
/// Whether `block` begins with a whole block whose CRC is right or is not checked.
bool CheckBlockCrc(const BlockFormat& format, BlockBytes block);

/// A changed-value block up to its values.
struct BlockHeader {
    int channelCount = 0; ///< covered by the presence bits; at most the format's
    int presenceBitsSize = 0;
    int presentCount = 0;
};

/// None when the bytes end before the presence bits do.
std::optional<BlockHeader> ParseBlockHeader(const BlockFormat& format, BlockBytes block);

/// The length of the block that begins here, which may be more than there are bytes; 0 when they are too few to tell.
int GetBlockLength(const BlockFormat& format, BlockBytes block);

/// Room for any block. Without the CRC option that is more than the project's block length, as changed-value blocks
/// have a CRC all the same.
int LongestBlockLength(const BlockFormat& format);

/// A header of nothing but 0xFF stands where a damaged changed-value block was removed.
inline constexpr std::uint8_t FillerByte = 0xFF;
bool IsFillerBlock(const BlockFormat& format, BlockBytes block);

/// Where the value slot of the channel at a scan position begins in a changed-value block; none when it is absent.
std::optional<int> FindChangedValue(const BlockFormat& format, BlockBytes block, int scanPosition);

/// Builds one changed-value block in a buffer that has room for the longest.
class ChangedValueBlockBuilder {
public:
    ChangedValueBlockBuilder(const BlockFormat& format, WritableBlock buffer, TimeValue time, Flags<BlockFlag> flags);

    /// In ascending order of position.
    void Add(int scanPosition, const std::uint8_t* valueSlot);
    /// Returns the length of the block.
    int Finish();

private:
    WritableBlock m_buffer;
    int m_channelCount;
    int m_headerSize;
    int m_valuesStart;
    int m_length;
};

/// `position` counts from the data offset.
void EncodeIndexEntry(const BlockFormat& format, WritableBlock entry, BlockBytes block, std::int64_t position);
bool CheckIndexEntryCrc(const BlockFormat& format, BlockBytes entry);
/// Counted from the data offset. None for a free entry, whose time is all zeros.
std::optional<std::int64_t> DecodeIndexPosition(const BlockFormat& format, BlockBytes entry);
