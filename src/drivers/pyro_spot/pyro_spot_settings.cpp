#include "drivers/pyro_spot/pyro_spot_settings.h"

#include "drivers/pyro_spot/pyro_spot_registers.h"

int PyroSpotSettings::ChannelCount() const
{
    return type == PyrometerType::TwoColour ? static_cast<int>(PyroSpotChannels.size()) : StandardPyroSpotChannels;
}

void PyroSpotSettings::Read(LocalLinesReader& reader)
{
    PyroSpotSettings read;
    reader.TakeNumbers(read.type, read.emissivity, read.responseTime, read.sootFactor);
    if (read.type == PyrometerType::TwoColour)
        type = read.type;
    // A float lies beside the limit that it stands for.
    constexpr double Rounding = 1e-6;
    const auto isWithin = [](double value, double least, double largest) {
        return value >= least - Rounding && value <= largest + Rounding;
    };
    if (isWithin(read.emissivity, LeastEmissivity, LargestEmissivity))
        emissivity = read.emissivity;
    if (read.responseTime >= 0 && read.responseTime < std::ssize(ResponseTimes))
        responseTime = read.responseTime;
    if (isWithin(read.sootFactor, LeastSootFactor, LargestSootFactor))
        sootFactor = read.sootFactor;
}

void PyroSpotSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%f,%d,%f,0,0,0,0,0", static_cast<int>(type), emissivity, responseTime, sootFactor);
    writer.EmptyLines(1);
}
