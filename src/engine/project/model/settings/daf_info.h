#pragma once

#include "common/flags.h"

#include <QString>

#include <cstdint>
#include <vector>

// A dynamic alarm file (DAF): alarm bands that follow recorded reference curves.

enum class DAFPercent : std::uint32_t {
    Low = 0x1,
    High = 0x2
};

/// The tolerances of one channel in one zone, added with their sign to the reference.
struct DAFChannelInfo {
    bool checked = false;
    float lowOffset = -1;
    float highOffset = 1;
    Flags<DAFPercent> percent; ///< which offsets are a percentage of the reference
};

struct DAFZoneInfo {
    double start = 0; ///< seconds after the start of the data
    double end = 0;
    std::vector<DAFChannelInfo> channels; ///< by channel position
};

/// The project file stores only the name ("#~DAFInfo:"); the rest is in the ".daf" file.
struct DAFInfo {
    QString name;
    std::vector<int> checkedChannels; ///< positions of the channels checked in some zone, ascending
    bool twoReferenceCurves = false;  ///< each band follows a curve of its own
    QString referenceFile;            ///< ".ref"
    QString secondReferenceFile;      ///< ".ref2"
    QString layoutName;               ///< the print layout shown with it
    std::vector<DAFZoneInfo> zones;   ///< in time order
};
