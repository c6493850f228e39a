#pragma once

// The modules of the MX100 and the MW100, and how a unit is equipped with them. Any thread.

#include "common/text.h"

#include <QByteArray>

#include <array>
#include <cstdint>
#include <vector>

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
inline int MXModuleChannelCount(MXModuleKind kind) { return MXModuleOf(kind).inputChannels; }
inline bool MXIsInputModule(MXModuleKind kind) { return MXModuleChannelCount(kind) > 0; }

inline bool MXIsChannelNumber(int channel) { return channel >= 1 && channel <= MXLastChannel; }
inline int MXSlotOfChannel(int channel) { return (channel - 1) / MXNumbersPerSlot; }
inline int MXFirstChannelOfSlot(int slot) { return slot * MXNumbersPerSlot + 1; }

/// The intervals that can be set; settings store the position.
inline constexpr std::array MXSampleMilliseconds{60000, 30000, 20000, 10000, 5000, 2000, 1000, 500, 200, 100, 50, 10};
/// "500ms", "2s".
QString MXSampleRateName(int rate);

/// What the settings of both units have in common.
struct MXEquipment {
    struct Slot {
        MXModuleKind module = MXModuleKind::None;
        bool usesSecondRate = false;

        bool operator==(const Slot&) const = default;
    };

    std::array<Slot, MXSlotCount> slots;
    int firstRate = 0; ///< Both are positions in `MXSampleMilliseconds`.
    int secondRate = 0;
    /// The channels of the outputs that the program drives.
    std::vector<unsigned> digitalOutputs;
    std::vector<unsigned> analogOutputs;

    int InputChannelCount() const;
    /// The numbers of the input channels, slot by slot: the order of the scan record.
    std::vector<int> InputChannels() const;
    bool HasModule(MXModuleKind kind) const;
    bool HasSameModules(const MXEquipment& other) const;
    bool HasSameOutputs(const MXEquipment& other) const;
};
