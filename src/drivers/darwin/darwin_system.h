#pragma once

// How a system of the DARWIN family is equipped: one unit by itself, or a main unit with subunits, each with its
// modules. Any thread.

#include "common/flags.h"
#include "common/text.h"
#include "drivers/kit/local_lines.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_types.h"

#include <array>
#include <span>

/// All that the driver serves.
const std::vector<DeviceType>& DarwinTypes();

enum class DarwinModuleKind {
    None,
    Input,
    Relays,
    AnalogOutputs
};

struct DarwinModule {
    Text name;         ///< The model, and below it what it is.
    unsigned code = 0; ///< By which a unit reports it.
    DarwinModuleKind kind = DarwinModuleKind::None;
    int channels = 0; ///< Its inputs, relays or outputs.
};

/// By the module's type, which is stored with the device. The first is an empty slot.
std::span<const DarwinModule> DarwinModules();
const DarwinModule& DarwinModuleOf(int type);

enum class DarwinOption : unsigned {
    Math = 1,
    Floppy = 2,
    Rrjc = 4
};

/// The driver's own settings of one device.
struct DarwinSystemInfo : DriverData {
    static constexpr int SlotCount = 6;
    static constexpr int MostSubunits = 10;
    static constexpr int RetransmissionOutputCount = 60;
    static constexpr int MainUnitNumber = 9;
    /// Of a retransmission output, in front of the unit's number.
    static constexpr int NumbersPerUnit = 100;

    using Modules = std::array<int, SlotCount>;

    struct Subunit {
        Modules modules = {};
        bool fourSlots = false;
        int softwareRelays = 0; ///< So many slots, from the first, have relays that the program may switch.
        int number = 0;

        int UsedSlots() const { return fourSlots ? SlotCount - 2 : SlotCount; }
    };

    /// A unit with one ten-channel module.
    explicit DarwinSystemInfo(DeviceType type = DeviceType::DA100);

    DeviceType model;
    bool expandable; ///< A main unit with subunits; otherwise the unit is subunit 0.
    Modules mainUnitModules = {};
    int mainUnitSoftwareRelays = 0;
    std::array<Subunit, MostSubunits> subunits = {};
    int subunitCount = 1;
    Flags<DarwinOption> options;
    bool transmitAlarms = false;
    /// The outputs that follow the program's analog outputs; 0 is a free place.
    std::array<int, RetransmissionOutputCount> retransmissionOutputs = {};
    /// In seconds, as the system last told it; 0 before. It is not stored.
    double measuringInterval = 0;

    int MeasuredChannels() const;
    int MathChannels() const;
    int TotalChannels() const { return MeasuredChannels() + MathChannels(); }

    std::span<const Subunit> Subunits() const { return std::span(subunits).first(subunitCount); }
    /// All analog outputs that the modules have, by number.
    std::vector<int> AnalogOutputs() const;
    /// Those that the program uses.
    std::vector<int> UsedAnalogOutputs() const;

    /// For a system of the `model` that it has.
    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};

/// "I01" for output 901, "112" for 112.
QString DarwinOutputName(int output);
/// The measuring channels, "001" and on, then the math channels, "A01" and on.
QStringList MakeDarwinChannelNames(const DarwinSystemInfo& system);
/// The number of the last place that a measuring channel can have; 0 without an input module.
int GetDarwinLastInputChannel(const DarwinSystemInfo& system);
/// Whether the two differ in what a system tells about itself.
bool IsOtherDarwinSystem(const DarwinSystemInfo& found, const DarwinSystemInfo& system);
/// From the text in which a system describes itself; nothing when that names no model.
std::optional<DarwinSystemInfo> ParseDarwinSystem(const QByteArray& text);
