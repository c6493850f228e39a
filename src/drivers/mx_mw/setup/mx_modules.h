#pragma once

// The modules of the MX100 and the MW100, and how a unit is equipped with them. Any thread.

#include "common/text.h"

#include <QByteArray>

#include <cstdint>

inline constexpr int MXSlotCount = 6;
/// The numbers that each slot has for its channels. Channel 1 is the first of the first slot, channel 11 of the next.
inline constexpr int MXNumbersPerSlot = 10;
inline constexpr int MXLastChannel = MXSlotCount * MXNumbersPerSlot;

/// The values are stored in the settings of devices.
enum class MXModuleKind : int {
    None = 0,
    Universal4 = 1,
    Universal10 = 2,
    DigitalInputs5V = 3,
    DigitalOutputs = 4,
    FourWire = 5,
    AnalogOutputs = 6,
    DigitalInputs24V = 7,
    Vtd = 8,
    Pulse = 9,
};
inline constexpr int MXModuleKindCount = 10;

struct MXModule {
    const char* model;  ///< As the unit names it.
    std::uint32_t code; ///< In setups.
    int inputChannels;
    int outputChannels;
    Text label;
};

/// That of `None` for a kind that does not exist.
const MXModule& MXModuleOf(MXModuleKind kind);
/// `None` for an unknown name or code.
MXModuleKind MXFindModule(QByteArrayView model);
MXModuleKind MXFindModule(std::uint32_t code);
inline int MXModuleChannelCount(MXModuleKind kind)
{
    return MXModuleOf(kind).inputChannels;
}
inline bool MXIsInputModule(MXModuleKind kind)
{
    return MXModuleChannelCount(kind) > 0;
}

inline bool MXIsChannelNumber(int channel)
{
    return channel >= 1 && channel <= MXLastChannel;
}
inline int MXSlotOfChannel(int channel)
{
    return (channel - 1) / MXNumbersPerSlot;
}
inline int MXFirstChannelOfSlot(int slot)
{
    return slot * MXNumbersPerSlot + 1;
}
