#pragma once

// What the channels of each module can measure or put out, and the codes by which a setup names it. Any thread.

#include "drivers/mx_mw/setup/mx_modules.h"

#include <span>

enum class MXMode : int {
    Skip = 0,
    DigitalInput = 1,
    Volt = 2,
    Thermocouple = 3,
    RemoteJunction = 4, ///< A thermocouple whose reference junction is measured by another channel.
    Rtd1 = 5,           ///< A resistance thermometer at 1 mA.
    Rtd2 = 6,           ///< And at 2 mA.
    RtdExtended = 7,
    Ohm = 8,
    Pulse = 9,
    Transmit = 10, ///< An analog output that follows a channel.
    Program = 11,  ///< And one that the program drives.
};

struct MXRange {
    const char* name;
    double low;
    double high;
    int decimals;
};

/// The values are those of a setup's channel records.
enum class MXChannelKind : int {
    Unknown = 0,
    Input = 16,
    Difference = 17,
    RemoteJunction = 18,
    TransmittingOutput = 32,
    ProgramOutput = 33,
    DigitalInput = 48,
    OtherDifference = 49,
    AlarmRelay = 64,
    ProgramRelay = 65,
    FailRelay = 66,
    ErrorRelay = 67,
    MediaRelay = 68,
    Pulse = 80,
};
/// Of the relays, from `AlarmRelay` on.
inline constexpr int MXRelayKindCount = 5;

inline bool MXIsDifference(MXChannelKind kind)
{
    return kind == MXChannelKind::Difference || kind == MXChannelKind::OtherDifference;
}

const char* MXModeName(MXMode mode);
/// In the order of the lists; none for relays.
std::span<const MXMode> MXModes(MXModuleKind module);
/// The mode's position there, or -1.
int MXModeListPosition(MXModuleKind module, MXMode mode);

/// All of the mode's ranges, or those that one kind of module has. A skipped channel counts as a voltage.
std::span<const MXRange> MXRanges(MXMode mode);
std::span<const MXRange> MXRanges(MXMode mode, MXModuleKind module);
/// The first one for a position that does not exist.
const MXRange& MXRangeOf(MXMode mode, int range);

// Range codes: the family of the mode in the high byte and the range in the low byte.
struct MXModeAndRange {
    MXMode mode = MXMode::Skip;
    int range = 0;
};

/// `Skip` for a code that the program does not know.
MXModeAndRange MXDecodeRange(int code, MXChannelKind kind);
int MXRangeCode(MXModuleKind module, MXMode mode, int range);
