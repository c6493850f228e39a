#include "drivers/metis/metis_settings.h"

std::vector<MetisValue> MetisSettings::EnabledValues() const
{
    std::vector<MetisValue> values;
    for (std::size_t position = 0; position < MetisValues.size(); ++position) {
        if (channelEnabled[position])
            values.push_back(MetisValues[position]);
    }
    return values;
}

void MetisSettings::Read(LocalLinesReader& reader)
{
    int flags = 0;
    int emissivity = emissivityPercent;
    int exposition = expositionIndex;
    int series = static_cast<int>(seriesKind);
    reader.TakeNumbers(flags, emissivity, exposition, series);
    if (emissivity >= 0 && emissivity <= FullEmissivity)
        emissivityPercent = emissivity;
    if (exposition >= 0 && exposition < std::ssize(ExpositionTimes))
        expositionIndex = exposition;
    if (series == static_cast<int>(MetisSeries::TwoColours))
        seriesKind = MetisSeries::TwoColours;
    const QByteArray line = reader.TakeLine();
    std::apply([&line](auto&... enabled) { NumberScanner(line).ReadList(';', enabled...); }, channelEnabled);
}

void MetisSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%d,0,0,0,0,0", static_cast<int>(channelEnabled.size()), emissivityPercent, expositionIndex,
                static_cast<int>(seriesKind));
    QByteArray flags;
    for (const bool enabled : channelEnabled)
        flags += enabled ? "1;" : "0;";
    writer.Raw(flags + "\r\n");
}
