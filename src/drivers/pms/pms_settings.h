#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"

/// The channels before those of the particle counts.
inline constexpr int PMSFixedChannels = 7;
/// One request reads a whole sample, so that an instrument can have no more.
inline constexpr int MostPMSParticleChannels = 54;

struct PMSDeviceInfo : DriverData {
    static constexpr float LongestSampleRate = 65535;

    float sampleRate = 60; ///< Seconds between two samples of the instrument.
    int particleChannels = 6;
    bool automaticStart = false; ///< The measurement starts and stops the instrument.
    int instrumentChannels = 0;  ///< Particle channels that the instrument delivers, by its own account. Not stored.

    int ChannelCount() const { return PMSFixedChannels + particleChannels; }

    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};

/// "StatusH" to "Volume", then "PC1" and so on.
QStringList MakePMSChannelNames(int particleChannels);
