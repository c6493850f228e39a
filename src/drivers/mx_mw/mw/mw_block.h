#pragma once

// The MW100's binary answers: the range of records that it holds, stored records, and the latest values. Any thread.

#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/mx_mw/mw/mw_scan_groups.h"

/// The records of a group have numbers that only grow, until the unit is switched off or set up.
struct MWRecordRange {
    static constexpr int ReplySize = 38;

    std::int64_t oldest = 0;
    std::int64_t newest = 0; ///< 0: there is none.

    static MWRecordRange Parse(QByteArrayView reply);
};

inline constexpr int MostMWRecords = 9999; ///< In one answer.

qsizetype MWLatestValuesSize(int channels);
qsizetype MWStoredRecordsSize(int channels, int records);

struct MWValue {
    int place = -1; ///< In the scan record.
    ValueStatus status = ValueStatus::NoData;
    float value = 0;
    std::uint16_t alarms = 0;
};

/// Reads a complete block, record by record. False when it does not fit the groups.
class MWBlockReader {
public:
    /// All channels once.
    static MWBlockReader LatestValues(QByteArrayView block, const MWScanGroups& groups,
                                      const std::vector<DeviceChannelInfo>& channels);
    /// Those of one group that are switched on.
    static MWBlockReader StoredRecords(QByteArrayView block, const MWScanGroups& groups, const MWScanGroup& group,
                                       const std::vector<DeviceChannelInfo>& channels);

    explicit operator bool() const { return m_fits; }
    int RecordCount() const { return m_records; }
    int ChannelCount() const { return m_channelCount; }
    /// Nothing for a date that does not exist.
    std::optional<TimeValue> NextRecord();
    /// Its place is negative for a channel that the unit cannot have.
    MWValue NextValue();

private:
    MWBlockReader(QByteArrayView block, const MWScanGroups& groups, const std::vector<DeviceChannelInfo>& channels,
                  int channelCount, bool isStored);

    RecorderBlockReader m_reader;
    const MWScanGroups& m_groups;
    const std::vector<DeviceChannelInfo>& m_channels;
    int m_channelCount;
    bool m_isStored;
    int m_records = 1;
    bool m_fits = true;
};

/// The records of the slower group, which give each scan of the faster one the values that were current then.
class MWSlowRecords {
public:
    void Clear();
    /// Further records. False for a block that does not fit.
    bool Add(MWBlockReader& reader);
    /// Ask for ever later times. The first record also stands for what was before it.
    std::span<const MWValue> At(TimeValue time);

private:
    std::vector<TimeValue> m_times;
    std::vector<MWValue> m_values;
    std::size_t m_current = 0;
};
