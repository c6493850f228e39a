#include "drivers/rms/rms_settings.h"

#include "drivers/kit/channel_names.h"
#include "engine/devices/table/device_types.h"

namespace {

struct Quantity {
    int code;
    const char* name;
    const char* unit;
};

constexpr Quantity Quantities[] = {
    {0, "", ""},      {1, "rH", "%"}, {2, "T", "°C"},   {3, "", ""},         {4, "", ""},
    {16, "DP", "°C"}, {32, "", ""},   {33, "P", "hPa"}, {48, "Pdiff", "Pa"}, {49, "Flow", "m/s"},
    {50, "", ""},     {62, "", ""},   {63, "", ""},     {99, "", ""},        {RMSBattery, "Bat", "%"},
};

Quantity QuantityOf(int code)
{
    const auto* const found = std::ranges::find(Quantities, code, &Quantity::code);
    return found == std::end(Quantities) ? Quantity{code, "---", ""} : *found;
}

// The empty lines behind a text.
constexpr int SpareLines = 3;
constexpr int SpareProbeLines = 4;
constexpr int LinesPerProbe = 2 + SpareProbeLines;

std::vector<int> MakeQuantities(int count, int second, int third)
{
    std::vector<int> quantities{RMSBattery, second, third};
    quantities.resize(std::clamp(count, 0, MostRMSQuantities));
    return quantities;
}

int CodeAt(const std::vector<int>& quantities, std::size_t position)
{
    return position < quantities.size() ? quantities[position] : 0;
}

} // namespace

QString RMSQuantityName(int code)
{
    return QuantityOf(code).name;
}

QString RMSQuantityUnit(int code)
{
    return QuantityOf(code).unit;
}

std::vector<RMSChannel> RMSDeviceSettings::Channels(DeviceType type) const
{
    QStringList names;
    std::vector<RMSChannel> channels;
    const auto add = [&](const QString& name, int quantity, const QString& address) {
        names += MakeUniqueChannelName(name, names);
        channels.push_back({names.last(), quantity, address});
    };
    if (type != DeviceType::RMSLOGR) {
        for (const int code : quantities)
            add(RMSQuantityName(code), code, {});
        return channels;
    }
    for (const GWDeviceInfo& probe : gatewayDevices) {
        const QString owner = probe.serialNumber != 0 ? QString::number(probe.serialNumber) : probe.address;
        for (const int code : probe.quantities)
            add(owner + '-' + RMSQuantityName(code), code, probe.address);
    }
    return channels;
}

QStringList RMSDeviceSettings::ChannelNames(DeviceType type) const
{
    QStringList names;
    for (const RMSChannel& channel : Channels(type))
        names += channel.name;
    return names;
}

void RMSDeviceSettings::Read(LocalLinesReader& lines)
{
    int count = 0;
    int second = 0;
    int third = 0;
    int probeCount = 0;
    lines.TakeNumbers(count, sampleInterval, second, third, onlineActive, probeCount);
    sampleInterval = std::clamp(sampleInterval, LeastInterval, LongestInterval);
    quantities = MakeQuantities(count, second, third);
    numberText = lines.TakeText();
    lines.SkipLines(SpareLines);
    gatewayDevices.resize(lines.LimitCount(probeCount, LinesPerProbe));
    for (GWDeviceInfo& probe : gatewayDevices) {
        count = second = third = 0;
        lines.TakeNumbers(probe.serialNumber, probe.spare, count, second, third);
        probe.quantities = MakeQuantities(count, second, third);
        probe.address = lines.TakeText();
        lines.SkipLines(SpareProbeLines);
    }
}

void RMSDeviceSettings::Write(LocalLinesWriter& lines) const
{
    lines.Raw(FormatBytes("%d,%d,%d,%d,%d,%d,0,0,0,0,0\n", static_cast<int>(quantities.size()), sampleInterval,
                          CodeAt(quantities, 1), CodeAt(quantities, 2), int{onlineActive},
                          static_cast<int>(gatewayDevices.size())));
    lines.TextLine(numberText);
    lines.EmptyLines(SpareLines);
    for (const GWDeviceInfo& probe : gatewayDevices) {
        lines.Raw(FormatBytes("%d,%d,%d,%d,%d\n", probe.serialNumber, probe.spare,
                              static_cast<int>(probe.quantities.size()), CodeAt(probe.quantities, 1),
                              CodeAt(probe.quantities, 2)));
        lines.TextLine(probe.address);
        lines.EmptyLines(SpareProbeLines);
    }
}
