#pragma once

// All that is known about each device type, in one row of device_type_table.cpp. Any thread.

#include "common/flags.h"
#include "engine/devices/table/device_types.h"

#include <limits>
#include <optional>
#include <span>

enum class DeviceTrait : std::uint32_t {
    ThermalCamera = 0x1,
    PowerMeter = 0x2,
    CompactSelectText = 0x4, ///< Addressed on a multi-drop line by ESC "O05".
    SpacedSelectText = 0x8,  ///< Addressed by ESC "O 05".
    EchoesSelectText = 0x10,
    AnswersStatusProbe = 0x20,  ///< A serial test expects a reply that starts with "ER".
    AnswersErrorProbe = 0x40,   ///< A serial test expects "ERROR".
    NeedsNoRemoteLock = 0x80,   ///< Takes a second connection beside the service's.
    TakesGpibTextWhole = 0x100, ///< ESC T and ESC D belong to its own command set.
    RestsAfterGpibReply = 0x200,
    PaperlessRecorder = 0x400,   ///< The DX, MV, FX and CX recorders.
    PowerAnalyser = 0x800,       ///< The WT power meters that have a login and harmonic analysis.
    MultiDropByDefault = 0x1000, ///< A new device is on a multi-drop line, if its driver sets no defaults.
    EditablePort = 0x2000,       ///< The user can enter its TCP port.
    Rs232Converter = 0x4000,     ///< It can be reached through a converter from Ethernet to RS232.
    Rs485Converter = 0x8000,     ///< The same for RS485.
    LocksSetup = 0x10000,        ///< Its setup can be tied to a file.
    TakesUserCommands = 0x20000, ///< It has a dialog for "Send commands".
    KeepsDataInMemory = 0x40000, ///< Gaps can be filled by hand from the files of its memory.
    NotCopied = 0x80000,         ///< The device manager's "Copy" is off.
    NotOffered = 0x100000,       ///< Not in the catalogue. Files may name it.
};

/// The TCP port on which the devices of a type listen.
struct DeviceTcpPort {
    constexpr DeviceTcpPort(int port = 0, int keptFrom = std::numeric_limits<int>::max())
        : number(port), ownChoiceFrom(keptFrom)
    {
    }

    int number;        ///< 0: whatever the user entered.
    int ownChoiceFrom; ///< A configured port from this number on is kept.
};

/// What the user can choose in the interface dialog.
enum class InterfaceKind : unsigned {
    Rs232 = 0x1,
    Rs485 = 0x2,
    Gpib = 0x4,
    Ethernet = 0x8,
    Usb = 0x20,
};

enum class SetupSupport {
    NoSetup,
    Transferred, ///< It can be received and sent, but not edited.
    EditedHere,
    EditedByMaker, ///< In a program of the maker, of which one may run at a time.
};

/// A plain instrument needs its type and its name, and what differs from the defaults.
struct DeviceTypeInfo {
    DeviceType type = DeviceType::None;
    const char* name = "";                ///< As in the device configuration file and in display names.
    const char* catalogueName = nullptr;  ///< If the catalogue calls it otherwise.
    const char* setupExtension = "";      ///< Of the files with its setups.
    DeviceType family = DeviceType::None; ///< The type that leads a group of like models, if it is another.

    // What a row leaves out of these is as in the row of its family.
    std::optional<const char*> maker = {};               ///< In the catalogue. None: it is a common device.
    std::optional<const char*> series = {};              ///< A group of the maker's models.
    std::optional<int> fixedChannels = {};               ///< Of every device: the user cannot change their number.
    std::optional<int> usualChannels = {};               ///< Of a new device whose driver sets no defaults.
    std::optional<DeviceTcpPort> tcpPort = {};           ///< None: whatever the user entered.
    std::optional<Flags<InterfaceKind>> interfaces = {}; ///< None: all but USB.
    std::optional<const char*> picture = {};             ///< The name of its icon.
    std::optional<SetupSupport> setup = {};
    std::optional<const char*> makerExtension = {}; ///< Of the setup files of its maker's program.
    std::optional<Flags<DeviceTrait>> traits = {};
};

/// In the order of the catalogue.
std::span<const DeviceTypeInfo> DeviceTypeTable();
/// The type's row. An unknown code has an empty one.
const DeviceTypeInfo& GetDeviceTypeInfo(DeviceType type);

/// What the type's row says of it, or else that of its family.
template <class Fact>
std::optional<Fact> FindTypeFact(DeviceType type, std::optional<Fact> DeviceTypeInfo::*fact)
{
    const DeviceTypeInfo& info = GetDeviceTypeInfo(type);
    return info.*fact ? info.*fact : GetDeviceTypeInfo(info.family).*fact;
}

bool HasDeviceTrait(DeviceType type, DeviceTrait trait);
