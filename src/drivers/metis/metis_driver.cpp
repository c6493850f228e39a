#include "drivers/metis/metis_driver.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/metis/metis_exchange.h"
#include "engine/devices/connection/device_io.h"

namespace {

/// Some pyrometers call the optical density otherwise. Their versions begin so.
constexpr char OtherVersions[] = "55";
constexpr char OtherDensityCommand[] = "dd";
constexpr double RecoveryPause = 2;

void Trace(const DriverCall& call, const char* pattern, QByteArrayView text)
{
    constexpr int Category = 120;
    if (IsTraceCategoryOn(Category))
        TraceCategory(Category, Format(pattern, call.index, call.device.name, QString::fromLatin1(text.trimmed())));
}

void SendSettings(int index, const MetisSettings& settings)
{
    // It has two digits for the emissivity, and takes 0 for all.
    AskMetis(index, FormatBytes("em%02d", settings.emissivityPercent % MetisSettings::FullEmissivity));
    AskMetis(index, FormatBytes("ez%d", settings.expositionIndex));
}

class MetisPoll : public SteppedPoll {
public:
    explicit MetisPoll(std::vector<MetisValue> values)
        : SteppedPoll({.anonymousReplies = true, .recoveryPause = RecoveryPause, .recoveryChecksSetup = true}),
          m_values(std::move(values))
    {
    }

private:
    /// The pyrometer may have been set otherwise or replaced.
    bool Recover(const DriverCall& call, std::stop_token) override
    {
        if (!AskMetis(call.index, "sn"))
            return false;
        SendSettings(call.index, MetisDriver::SettingsOf(call.own));
        return true;
    }

    /// The first request is empty: with it begins the rest before the first command.
    Request MakeRequest(const DriverCall& call, int number) override
    {
        constexpr int LongestReply = 15;
        if (number == 0)
            return {};
        m_command = MakeMetisCommand(call.device.secAddress, m_values[number - 1].command);
        Trace(call, "Metis send: %d %s:%s", m_command);
        return {m_command, LongestReply};
    }

    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override
    {
        const qsizetype end = received.indexOf('\r');
        if (end < 0)
            return Reply::Incomplete;
        Trace(call, "Metis read: %d %s:%s", received.first(end));
        const DeviceScanValue value = DecodeMetisValue(m_values[number - 1].kind, received.first(end));
        SetScanValue(record, number - 1, value.status, value.value);
        return number < std::ssize(m_values) ? Reply::Taken : Reply::TakenLast;
    }

    double Pause(const DriverCall&) override { return MetisRest; }

    const std::vector<MetisValue> m_values;
    QByteArray m_command;
};

} // namespace

DriverAnswer MetisDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().interfaceType = InterfaceType::RS422A;
    call.ChangeSettings().secAddress = 0;
    call.ChangeSettings().channels = 1;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer MetisDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames.clear();
    for (const MetisValue& value : SettingsOf(call.own).EnabledValues())
        call.own.channelNames += value.name;
    call.ChangeSettings().channels = static_cast<int>(call.own.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MetisDriver::TestDevice(const DriverCall& call)
{
    SetDevicePortMode(call.index, '\r');
    return TestOpenedDevice(call, [&call] { return AskMetis(call.index, "sn").has_value(); });
}

DriverAnswer MetisDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    call.own.channelInfo.clear();
    for (const MetisValue& value : SettingsOf(call.own).EnabledValues()) {
        const bool isDensity = value.kind == MetisValueKind::Density;
        call.own.channelInfo.push_back(MakeChannelInfo(value.name, isDensity ? "" : "°C"));
        call.own.channelInfo.back().decimals = isDensity ? 2 : 1;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MetisDriver::PrepareMeasurement(const DriverCall& call)
{
    SetDevicePortMode(call.index, '\r');
    return PolledDriver::PrepareMeasurement(call);
}

std::unique_ptr<SteppedPoll> MetisDriver::StartPoll(const DriverCall& call)
{
    const MetisSettings& settings = SettingsOf(call.own);
    if (const std::optional<QByteArray> serial = AskMetis(call.index, "sn"))
        call.ChangeSettings().serial = QString::fromLatin1(*serial);
    const QByteArray version = AskMetis(call.index, "ve").value_or(QByteArray());
    WriteTrace("Metis device type", QString::fromLatin1(version));
    SendSettings(call.index, settings);

    std::vector<MetisValue> values = settings.EnabledValues();
    for (MetisValue& value : values) {
        if (value.kind == MetisValueKind::Density && version.startsWith(OtherVersions))
            value.command = OtherDensityCommand;
    }
    return std::make_unique<MetisPoll>(std::move(values));
}

DriverAnswer MetisDriver::GetData(const DriverCall& call)
{
    if (call.device.scanChannelCount > 0)
        return PolledDriver::GetData(call);
    call.own.scanCount = 0;
    return DEV_STATUS_DONE;
}
