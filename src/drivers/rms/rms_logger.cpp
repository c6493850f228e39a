#include "drivers/rms/rms_logger.h"

#include "common/time/time_zone.h"
#include "drivers/kit/keep_alive_exchange.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/recording/format/stored_values.h"

#include <QtEndian>

#include <cmath>

namespace {

constexpr int FunctionPosition = 7;
constexpr char LoggerFunction = 0x64;

// Of the present values.
constexpr int SerialPosition = 1;
constexpr int NumberPosition = 10;
constexpr int FirstQuantityPosition = 15;
constexpr int SecondQuantityPosition = 21;

// Of the memory.
constexpr QByteArrayView StartRequest("\x00\x01\x00\x00\x00\x0E\x00\x64\x00\x09\x05\x01\x00\x00\x00\x00", 16);
constexpr QByteArrayView NextRequest("\x00\x01\x00\x00\x00\x06\x00\x64\x00\x01\x05\x02", 12);
constexpr int StartReplySize = 12;
constexpr int RecordHeadSize = 10;
constexpr int ValueSize = 4;
constexpr quint32 NoFurtherValue = 0xFFFFFFFF;
constexpr char OneValue = 2;
constexpr char TwoValues = 5;
/// No logger has had its clock set to less.
constexpr quint32 LeastTime = 1'000'000;
constexpr int MostRecords = 100'000;

template <class T>
T NumberAt(QByteArrayView bytes, qsizetype position)
{
    return qFromLittleEndian<T>(bytes.data() + position);
}

std::optional<QByteArray> ReadReply(int index)
{
    const std::optional<QByteArray> header = ReadDeviceExactly(index, logger_frame::HeaderSize);
    if (!header || (*header)[FunctionPosition] != LoggerFunction)
        return std::nullopt;
    const int size = logger_frame::DataSize(*header);
    return size > 0 ? ReadDeviceExactly(index, size) : QByteArray();
}

std::optional<QByteArray> Ask(int index, QByteArrayView request)
{
    FlushDeviceInput(index);
    return WriteDeviceBytes(index, request, true) ? ReadReply(index) : std::nullopt;
}

/// A logger may mean the program's clock or UTC. The end lies behind neither.
bool StartReading(int index, double end)
{
    QByteArray request = StartRequest.toByteArray() + QByteArray(ValueSize, '\0');
    qToLittleEndian(static_cast<quint32>(std::clamp(end, 0.0, double{UINT32_MAX})),
                    request.data() + StartRequest.size());
    FlushDeviceInput(index);
    return WriteDeviceBytes(index, request, true) && ReadDeviceExactly(index, StartReplySize);
}

struct Record {
    explicit Record(QByteArrayView bytes) : m_bytes(bytes) {}

    bool IsValid() const
    {
        return m_bytes.size() >= RecordHeadSize && (m_bytes[1] == OneValue || m_bytes[1] == TwoValues);
    }
    bool HasMore() const { return m_bytes[0] != 0; }
    quint32 Start() const { return NumberAt<quint32>(m_bytes, 2); }
    int Interval() const { return NumberAt<quint16>(m_bytes, 6); }
    int ValuesPerSample() const { return m_bytes[1] == TwoValues ? 2 : 1; }
    int SampleCount() const
    {
        return static_cast<int>((m_bytes.size() - RecordHeadSize) / (ValueSize * ValuesPerSample()));
    }
    QByteArrayView Value(int sample, int value) const
    {
        return m_bytes.sliced(RecordHeadSize + (sample * ValuesPerSample() + value) * ValueSize, ValueSize);
    }
    /// False behind the last one.
    bool HasSample(int sample) const { return NumberAt<quint32>(Value(sample, 0), 0) != NoFurtherValue; }

private:
    QByteArrayView m_bytes;
};

} // namespace

DeviceScanValue DecodeRMSValue(QByteArrayView bytes)
{
    const float value = NumberAt<float>(bytes, 0);
    if (!std::isfinite(value))
        return {ValueStatus::NoData, 0};
    return {DecodeRangeMarker(value), value};
}

std::optional<RMSInformation> ReadRMSInformation(int index)
{
    const std::optional<QByteArray> data = Ask(index, logger_frame::ValuesRequest);
    // Of a gateway only the serial number is known.
    const bool isGateway = GetDevice(index).type == DeviceType::RMSLOGR;
    if (!data || data->size() <= (isGateway ? SerialPosition + 3 : FirstQuantityPosition))
        return std::nullopt;
    RMSInformation information{.serialNumber = QString::number(NumberAt<quint32>(*data, SerialPosition)),
                               .quantities = {RMSBattery}};
    if (isGateway)
        return information;
    information.number = QString::number(NumberAt<quint32>(*data, NumberPosition));
    // One that measures a single quantity may leave out the second.
    for (const int position : {FirstQuantityPosition, SecondQuantityPosition})
        information.quantities.push_back(position < data->size() ? static_cast<std::uint8_t>((*data)[position]) : 0);
    return information;
}

std::optional<std::vector<RMSSample>> ReadRMSSamples(int index, TimeRange range,
                                                     const std::function<bool(double, double)>& progress)
{
    // In UTC, since the clock runs backwards at the end of summer time.
    const double earliest = RemoveTimeZoneShift(range.first);
    const double latest = RemoveTimeZoneShift(range.last) + SecondsToRepeatedTime(range.last);
    if (!StartReading(index, std::max(range.last, latest)))
        return std::nullopt;
    std::vector<RMSSample> samples;
    std::optional<double> first;
    double newest = 0;
    for (int number = 0; number < MostRecords; ++number) {
        const std::optional<QByteArray> bytes = Ask(index, NextRequest);
        const Record record(bytes.value_or(QByteArray()));
        if (!record.IsValid())
            return std::nullopt;
        double time = 0;
        for (int sample = 0; record.Start() >= LeastTime && sample < record.SampleCount() && record.HasSample(sample);
             ++sample) {
            time = record.Start() + static_cast<double>(sample) * record.Interval();
            first = first.value_or(time);
            if (time < earliest || time > latest || time <= newest)
                continue;
            newest = time;
            RMSSample& taken = samples.emplace_back();
            taken.time = AddTimeZoneShift(time);
            for (int value = 0; value < record.ValuesPerSample(); ++value)
                taken.values[value] = DecodeRMSValue(record.Value(sample, value));
        }
        if (!record.HasMore() || time > latest)
            return samples;
        if (!progress(time - first.value_or(time), latest - first.value_or(time)))
            return std::nullopt;
    }
    return std::nullopt;
}
