#include "drivers/mx_mw/mx/mx_configuration.h"

#include "common/format.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/setup/mx_modes.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr std::uint32_t CoveredSlot = 0xFF00;
constexpr std::uint32_t DualSaveOption = 0x1;
constexpr int FirmwareShift = 16;
constexpr int UnitLength = 10;

std::vector<unsigned> ChannelsOfKind(const ZelkMxConfig& config, MXChannelKind kind)
{
    std::vector<unsigned> channels;
    for (int channel = 1; channel <= MXLastChannel; ++channel) {
        const ZelkMxChannel& entry = config.channels[channel - 1];
        if (entry.exists && static_cast<MXChannelKind>(entry.kind) == kind)
            channels.push_back(channel);
    }
    return channels;
}

void TakeEquipment(const ZelkMxConfig& config, MXDeviceConfig& settings)
{
    settings.hasDualSave = (config.options & DualSaveOption) != 0;
    settings.firmware = config.style >> FirmwareShift;
    settings.serialNumber = MXText(config.serial);
    for (int slot = 0; slot < MXSlotCount; ++slot)
        settings.modules[slot].kind = MXFindModule(MXModuleCodeAt(config, slot));
    settings.digitalOutputs = ChannelsOfKind(config, MXChannelKind::ProgramRelay);
    settings.analogOutputs = ChannelsOfKind(config, MXChannelKind::ProgramOutput);
}

QString UnitOf(const ZelkMxChannel& channel, int temperatureUnit)
{
    if (channel.scaled)
        return MXText(channel.unit).left(UnitLength);
    if (!channel.valid)
        return "Skip";
    const MXModeAndRange mode = MXDecodeRange(channel.range, static_cast<MXChannelKind>(channel.kind));
    switch (mode.mode) {
    case MXMode::Volt:
        return QByteArrayView(MXRangeOf(mode.mode, mode.range).name).contains("mV") ? "mV" : "V";
    case MXMode::DigitalInput:
    case MXMode::Pulse:
        return {};
    case MXMode::Ohm:
        return "Ohm";
    default:
        return temperatureUnit != 0 ? "°F" : "°C";
    }
}

DeviceChannelInfo MakeChannelInfo(int number, const ZelkMxChannel& channel, int temperatureUnit)
{
    DeviceChannelInfo info;
    info.name = Format("%02d", number);
    info.used = channel.exists && channel.valid;
    info.decimals = channel.decimals;
    info.unit = UnitOf(channel, temperatureUnit);
    return info;
}

/// The range tells how a value is put out.
void NoteOutputRanges(int index, const MXDeviceConfig& settings, const ZelkMxConfig& config)
{
    for (AnalogOutputInfo& output : AnalogOutputList()) {
        if (output.deviceIndex != index || output.outputNumber >= std::ssize(settings.analogOutputs))
            continue;
        const int channel = static_cast<int>(settings.analogOutputs[output.outputNumber]);
        const int current = MXRangeCode(MXModuleKind::AnalogOutputs, MXMode::Program, 1);
        const bool isCurrent = config.channels[channel - 1].range == current;
        output.outputKind = isCurrent ? current : MXRangeCode(MXModuleKind::AnalogOutputs, MXMode::Program, 0);
    }
}

/// Whether anything changed.
bool SetIntervals(ZelkMxConfig& config, const MXDeviceConfig& settings)
{
    bool changed = false;
    for (int slot = 0; slot < MXSlotCount; ++slot) {
        const MXEquipment::Module& module = settings.modules[slot];
        std::int32_t& interval = config.modules[slot].interval;
        const int wanted = MXSampleMilliseconds.at(module.usesSecondRate ? settings.secondRate : settings.firstRate);
        if (MXIsInputModule(module.kind) && interval > 0)
            changed |= std::exchange(interval, wanted) != wanted;
    }
    return changed;
}

bool SetCardMode(ZelkMxConfig& config, const MXDeviceConfig& settings)
{
    if (!settings.card.backup)
        return false;
    // The unit always gets the shortest time-out.
    const bool changed =
        config.cardWriteMode != settings.card.writeMode || config.cardTimeout != MXDeviceConfig::LeastCardTimeout;
    config.cardWriteMode = settings.card.writeMode;
    config.cardTimeout = MXDeviceConfig::LeastCardTimeout;
    return changed;
}

} // namespace

std::uint32_t MXModuleCodeAt(const ZelkMxConfig& config, int slot)
{
    while (slot > 0 && config.modules[slot].code == CoveredSlot)
        --slot;
    return config.modules[slot].code;
}

std::optional<MXDeviceConfig> ReadMXDeviceConfig(int index, const MXDeviceConfig& settings, TestReport report)
{
    if (!CheckDeviceCommunication(index, report))
        return std::nullopt;
    const OpenedDevice opened(index);
    ZelkMxConfig config{};
    if (!opened || !MXUnit::Of(index).Call(&ZelkMxFunctions::getConfig, &config))
        return std::nullopt;
    MXDeviceConfig fresh = settings;
    TakeEquipment(config, fresh);
    return fresh;
}

std::vector<DeviceChannelInfo> ListMXChannels(const ZelkMxConfig& config, const MXDeviceConfig& settings)
{
    std::vector<DeviceChannelInfo> table;
    for (const int channel : settings.InputChannels())
        table.push_back(MakeChannelInfo(channel, config.channels[channel - 1], config.temperatureUnit));
    return table;
}

DeviceStatus MXGetDeviceInfo(const DriverCall& call, const MXDeviceConfig& settings)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (!CheckDeviceCommunication(call.index))
        return AreMXLibrariesLoaded() ? DEV_STATUS_ERROR : DEV_STATUS_CONFIG_PROBLEM;
    const OpenedDevice opened(call.index);
    ZelkMxConfig config{};
    if (!opened || !MXUnit::Of(call.index).Call(&ZelkMxFunctions::getConfig, &config))
        return DEV_STATUS_ERROR;
    MXDeviceConfig fresh = settings;
    TakeEquipment(config, fresh);
    if (!fresh.HasSameModules(settings))
        return DEV_STATUS_CONFIG_DIFFERS;
    call.own.channelInfo = ListMXChannels(config, settings);
    NoteOutputRanges(call.index, settings, config);
    call.ChangeSettings().serial = fresh.serialNumber;
    return DEV_STATUS_CONTINUE;
}

bool InitDevice(const DriverCall& call, const MXDeviceConfig& settings, bool forceBackup)
{
    // The first unit of a run gets its configuration in any case.
    static std::atomic<bool> configPending = true;
    using Functions = ZelkMxFunctions;
    MXUnit& unit = MXUnit::Of(call.index);
    ZelkMxConfig config{};
    ZelkMxStatus status{};
    if (!unit.Call(&Functions::setTimeout, MXUnit::SetupTimeout) || !unit.Call(&Functions::getConfig, &config) ||
        !unit.Call(&Functions::getStatus, &status))
        return false;
    const bool keepsBackup = (config.options & DualSaveOption) != 0;
    if ((!keepsBackup || forceBackup) && !unit.Call(&Functions::setBackup, int{settings.card.backup}))
        return false;
    const bool hasNewIntervals = SetIntervals(config, settings);
    const bool hasNewCardMode = SetCardMode(config, settings);
    if ((configPending.exchange(false) || hasNewIntervals || hasNewCardMode) &&
        !unit.Call(&Functions::setConfig, &config))
        return false;
    if (call.device.scanChannelCount != 0 &&
        !(unit.Call(&Functions::setAutoFifo, 1) && unit.Call(&Functions::startFifo)))
        return false;
    return unit.RestoreTimeout(call.device);
}
