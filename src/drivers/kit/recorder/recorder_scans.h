#pragma once

// The block of scans with which the recorders answer "FD" and "FF".

#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/kit/stepped_poll.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/scan_record.h"

/// The `kind` of a channel whose raw values have 32 bits. All others have 16.
inline constexpr int RecorderValue32 = 1;

using RecorderChannelTable = std::vector<DeviceChannelInfo>;

/// Reads the scans of a whole block one after another. Each is a time and, for every channel, a head with its alarms
/// and a raw value. Any thread.
class RecorderScanReader {
public:
    static constexpr int UsualEntryHeadSize = 4;

    /// It has no scans when its size is not that of the table's values.
    RecorderScanReader(QByteArrayView block, const RecorderChannelTable& table, std::endian order,
                       int entryHeadSize = UsualEntryHeadSize);
    virtual ~RecorderScanReader() = default;

    /// The size of a block with so many.
    static qsizetype BlockSize(const RecorderChannelTable& table, int scans, int entryHeadSize = UsualEntryHeadSize);
    /// For a poll step of a recorder whose heads need not tell the length: by the block's own count of scans.
    static RecorderBlockState Judge(QByteArrayView received, const RecorderChannelTable& table, std::endian order,
                                    int mostScans);

    bool Fits() const { return m_fits; }
    int Count() const { return m_count; }

    /// Begins the next scan. Nothing for a time that does not exist.
    std::optional<TimeValue> TakeTime();

    struct Entry {
        DeviceScanValue value;
        std::uint16_t alarmWord = 0;
    };
    /// For each channel of the table, in its order.
    Entry TakeEntry(const DeviceChannelInfo& channel);

protected:
    virtual Entry MakeEntry(const DeviceChannelInfo& channel, QByteArrayView head, std::int32_t raw) const;
    /// A value that is no number, or too large for a record, becomes an error.
    static DeviceScanValue MakeValue(ValueStatus status, double value);

private:
    RecorderBlockReader m_reader;
    const int m_entryHeadSize;
    int m_count = 0;
    bool m_fits = false;
};

/// From the answer to "XV?", as in "XV125ms,OFF" or "XV1s". Nothing for any other.
std::optional<double> ParseScanInterval(const QByteArray& answer);

class RecorderPoll : public SteppedPoll {
protected:
    using SteppedPoll::SteppedPoll;

    /// Adds a record for each scan, with the recorder's own time.
    Reply StoreScans(const DriverCall& call, RecorderScanReader& scans);
};
