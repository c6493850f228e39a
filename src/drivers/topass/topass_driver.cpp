#include "drivers/topass/topass_driver.h"

#include "common/numbers/crc16.h"
#include "drivers/kit/channel_names.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/connection/device_io.h"
#include "engine/settings/messages/messages.h"

#include <QHash>

namespace {

constexpr int DefaultPort = 23000;
constexpr char ReportRequest[] = "O\n";
constexpr char IdentificationRequest[] = "I\n";
constexpr int LongestIdentification = 80;
constexpr int LongestLine = 200;
constexpr int LongestReport = 0x10000;
constexpr QByteArrayView EndMark = "\x01"
                                   "END";
constexpr QByteArrayView ChecksumMark = "\x01"
                                        "CRC:";

/// Finds the configured channels in a report by their whole names, since it may lack a sub-device. Those of one name
/// are told apart by their order.
class ReportedChannels {
public:
    explicit ReportedChannels(const ToPassDeviceList& settings)
    {
        int place = 0;
        for (const ToPassDeviceInfo& device : settings.devices) {
            for (const ToPassChannelInfo& channel : device.channels)
                m_places[{device.name, channel.name}] += place++;
        }
    }

    /// Calls `take` with the place of each in the channel table and what is reported.
    void ForEach(const std::vector<ToPassDeviceInfo>& report, auto take) const
    {
        QHash<std::pair<QString, QString>, int> repeats;
        for (const ToPassDeviceInfo& device : report) {
            for (const ToPassChannelInfo& channel : device.channels) {
                const auto places = m_places.constFind({device.name, channel.name});
                if (places == m_places.constEnd())
                    continue;
                const int repeat = places->size() > 1 ? repeats[places.key()]++ : 0;
                if (repeat < places->size())
                    take(places->at(repeat), channel);
            }
        }
    }

private:
    QHash<std::pair<QString, QString>, QList<int>> m_places;
};

/// Fetches the report in every poll.
class ToPassPoll : public SteppedPoll {
public:
    explicit ToPassPoll(const ToPassDeviceList& settings) : m_channels(settings) {}

private:
    Request MakeRequest(const DriverCall&, int) override { return {ReportRequest, LongestReport}; }

    Reply TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record) override
    {
        const qsizetype end = received.indexOf(EndMark);
        const qsizetype checksumAt = end < 0 ? -1 : received.indexOf(ChecksumMark, end);
        if (checksumAt < 0)
            return Reply::Incomplete;
        const QByteArrayView report = received.first(checksumAt);
        const QByteArrayView digits = received.sliced(checksumAt + ChecksumMark.size());
        const std::optional<std::int64_t> checksum = NumberScanner(digits).ReadHexInteger();
        if (!checksum || static_cast<std::uint16_t>(*checksum) != ComputeCrc16(report)) {
            constexpr int ChecksumDigits = 4;
            return digits.size() < ChecksumDigits && !digits.contains('\n') ? Reply::Incomplete : Reply::Invalid;
        }
        if (const auto devices = ToPassParseReply(report)) {
            const bool keepsUnits = StoreValues(call, *devices, record);
            if (std::exchange(m_keepsUnits, keepsUnits) && !keepsUnits)
                AddDeviceMessage(MessageKind::DeviceConfigurationReadError, "a unit was changed at the instrument",
                                 call.index);
        }
        return Reply::TakenLast;
    }

    /// False when some have another unit, and no value.
    bool StoreValues(const DriverCall& call, const std::vector<ToPassDeviceInfo>& report, ScanRecord record) const
    {
        bool keepsUnits = true;
        m_channels.ForEach(report, [&](int place, const ToPassChannelInfo& channel) {
            if (place >= std::ssize(call.device.channelInfo))
                return;
            // The unit can be changed at the instrument.
            const QString unit = MakeChannelInfo({}, channel.unit).unit.trimmed();
            const bool keepsUnit = unit == call.device.channelInfo[place].unit.trimmed();
            keepsUnits &= keepsUnit;
            if (std::isfinite(channel.value) && keepsUnit)
                SetScanValue(record, place, ValueStatus::Valid, channel.value);
        });
        return keepsUnits;
    }

    const ReportedChannels m_channels;
    bool m_keepsUnits = true;
};

} // namespace

DriverAnswer ToPassDriver::SetDefaults(const DriverCall& call)
{
    DeviceSettings& device = call.ChangeSettings();
    device.channels = 1;
    device.secAddress = 1;
    device.interfaceType = InterfaceType::ETHERNET;
    device.netAddress = "0.0.0.0";
    device.address = DefaultPort;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer ToPassDriver::GetChannelNames(const DriverCall& call)
{
    QStringList names;
    for (const ToPassDeviceInfo& device : SettingsOf(call.own).devices) {
        for (const ToPassChannelInfo& channel : device.channels)
            names += MakeUniqueChannelName(
                ToPassMakeChannelLabel(device.name, channel.name, static_cast<int>(device.channels.size())), names);
    }
    names.resize(std::max(call.device.channels, 0));
    call.own.channelNames = names;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ToPassDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const ToPassDeviceList& settings = SettingsOf(call.own);
    QStringList units;
    for (const ToPassDeviceInfo& device : settings.devices) {
        for (const ToPassChannelInfo& channel : device.channels)
            units += channel.unit;
    }
    // They may have been changed since the channels were taken over.
    if (const auto report = ToPassReadDeviceList(call.index)) {
        ReportedChannels(settings).ForEach(
            *report, [&units](int place, const ToPassChannelInfo& channel) { units[place] = channel.unit; });
    }
    call.own.channelInfo.clear();
    for (int channel = 0; channel < call.device.channels; ++channel) {
        DeviceChannelInfo info = MakeChannelInfo(call.device.channelNames.value(channel), units.value(channel));
        info.decimals = 1;
        call.own.channelInfo.push_back(info);
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ToPassDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [index = call.index] {
        StringToDevice(index, IdentificationRequest);
        return StringFromDevice(index, LongestIdentification).has_value();
    });
}

std::unique_ptr<SteppedPoll> ToPassDriver::StartPoll(const DriverCall& call)
{
    return std::make_unique<ToPassPoll>(SettingsOf(call.own));
}

std::optional<std::vector<ToPassDeviceInfo>> ToPassReadDeviceList(int index)
{
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    FlushDeviceInput(index);
    StringToDevice(index, ReportRequest);
    QByteArray report;
    while (report.size() < LongestReport) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        report += line.value_or(QByteArray());
        if (!line || line->startsWith(EndMark))
            break;
    }
    return ToPassParseReply(report);
}
