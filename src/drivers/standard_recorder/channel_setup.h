#pragma once

// The channels of a setup, as the recorders themselves tell them: a line "SR" for each input, and for some models a
// line "SN" for each unit. Further recorders with such lines bring tables of their own. Any thread.

#include "engine/devices/table/device_id.h"

#include <QByteArray>
#include <QString>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// The places of the input types in every table.
enum StdInputType : int {
    StdSkip,
    StdVolt,
    StdThermocouple,
    StdResistance,
    StdDelta, ///< The difference to another channel.
    StdDigital
};

struct StdRange {
    const char* name;
    float factor; ///< Steps in a setup line for one unit of the range.
    float low;
    float high;
};

struct StdInputTypeInfo {
    const char* name;
    std::vector<StdRange> ranges = {};
};

using StdInputTypeTables = std::vector<StdInputTypeInfo>;

/// Empty for a model whose channels cannot be edited.
const StdInputTypeTables& StdInputTypesOf(DeviceType type);

enum class StdScaling : std::uint8_t {
    Off = 0,
    Linear = 1,
    SquareRoot = 2,
    Logarithmic = 3
};

struct StdChannelSetup {
    int inputType = StdSkip;
    int range = 0; ///< In the list of the input type. Of a difference, the index of the other channel, an earlier one.
    StdScaling scaling = StdScaling::Off;
    float spanLow = 0;
    float spanHigh = 0;
    float scaleLow = 0;
    float scaleHigh = 0;
    int scaleDecimals = 0;
    QString unit;
    /// The line of a channel that the tables do not know. It shows as skipped, and is written back if it stays so.
    QByteArray unknownLine = {};
};

/// -1 when the table has no such type; letters count as they are.
int FindTypeIndex(QByteArrayView name, const StdInputTypeTables& tables);
int FindRangeIndex(QByteArrayView name, const StdInputTypeTables& tables, int inputType);

/// Gives the span of a channel to all those that show the difference to it, directly or not. True if there were any.
bool PropagateDeltaSpans(std::span<StdChannelSetup> channels, int index);

/// The range of a channel, or of the one from which it shows the difference; null for a skipped one.
const StdRange* FindStdRange(std::span<const StdChannelSetup> channels, int index, const StdInputTypeTables& tables);

enum class StdRangeEnd {
    Low = 1,
    High = 2
};

/// 0 for a skipped channel.
float GetStdRangeLimit(std::span<const StdChannelSetup> channels, int index, StdRangeEnd end,
                       const StdInputTypeTables& tables);

/// The lines of the channels; none for a model whose channels cannot be edited.
QByteArray WriteStdChannelSetup(std::span<const StdChannelSetup> channels, DeviceType type);

/// A setup file whose channels can be edited. The rest stays as it is, byte for byte.
struct StdSetup {
    DeviceType type = NoDeviceType;
    QByteArray head;
    std::vector<StdChannelSetup> channels;
    QByteArray tail;

    QByteArray Write() const { return head + WriteStdChannelSetup(channels, type) + tail; }
};

enum class StdSetupFault {
    HasMathChannels,
    UnknownInputType
};

/// Nothing when the setup could be read.
std::optional<StdSetupFault> ReadStdSetup(const QByteArray& file, DeviceType type, StdSetup& setup);
