#include "drivers/pms/pms_settings.h"

namespace {

constexpr int ReservedLines = 5;

} // namespace

void PMSDeviceInfo::Read(LocalLinesReader& lines)
{
    int starts = automaticStart;
    lines.TakeNumbers(particleChannels, sampleRate, starts);
    automaticStart = starts != 0;
    particleChannels = std::clamp(particleChannels, 0, MostPMSParticleChannels);
    if (!(sampleRate >= 0 && sampleRate <= LongestSampleRate))
        sampleRate = PMSDeviceInfo().sampleRate;
}

void PMSDeviceInfo::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,%f,%d,0,0,0,0,0,0,0", particleChannels, sampleRate, int{automaticStart});
    lines.EmptyLines(ReservedLines);
}

QStringList MakePMSChannelNames(int particleChannels)
{
    QStringList names{"StatusH", "StatusL", "State", "SState", "PStatus", "Flow", "Volume"};
    for (int channel = 1; channel <= particleChannels; ++channel)
        names += Format("PC%d", channel);
    return names;
}
