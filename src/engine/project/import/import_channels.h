#pragma once

// How importers and downloading drivers describe the channels that they found. On the thread that builds the project.

#include "common/geometry/color.h"
#include "engine/devices/table/device_id.h"

#include <QString>

#include <cstdint>
#include <span>
#include <vector>

class CProject;

struct ImportChannelInfo {
    QString unit = {};
    QString channelName = {}; ///< The device's designation of the channel.
    QString tagName = {};
    QString comment = {};
    int decimals = 0;
    bool hasDivisor = true;
    float divisor = 1;
    bool digital = false;

    bool hasRange = false;   ///< The float range, or the decades, are known.
    bool exactRange = false; ///< Neither widened nor rounded to an axis.
    float minValue = 0;
    float maxValue = 0;
    float minSpan = 0;
    int lowDecade = 0; ///< The channel is logarithmic when the two differ.
    int highDecade = 0;

    bool integerRange = false; ///< The range is one of these pairs instead.
    bool useScaledRange = false;
    std::int32_t rawMin = 0;
    std::int32_t rawMax = 0;
    std::int32_t scaledMin = 0;
    std::int32_t scaledMax = 0;

    // For the importer's own use.
    std::uint8_t sampleType = 0;
    Color colour = 0;

    /// Lets the float range cover a valid value.
    void NoteValue(float value);
};

/// The samples of one channel, as a recorder maker's library delivers them.
struct YDataBuffer {
    std::vector<std::uint8_t> booleans;
    std::vector<std::int16_t> shorts;
    std::vector<std::int32_t> longs;
    std::vector<float> floats;
    std::vector<double> doubles;
    std::vector<std::uint16_t> statusWords;
};

/// Appends a channel for each record. The records' ranges are put in order and widened to their least span.
void CreateChannelsFromImport(CProject& project, std::span<ImportChannelInfo> records, DeviceId device);

/// Appends sixteen computed channels that show the bits of each of these channels, which count from 0.
void CreateDigitalBitChannels(CProject& project, std::span<const int> digitalChannels);
