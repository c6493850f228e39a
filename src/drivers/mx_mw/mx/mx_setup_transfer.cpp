#include "drivers/mx_mw/mx/mx_setup_transfer.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mx/mx_configuration.h"
#include "drivers/mx_mw/mx/mx_setup_file.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/mx/texts.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/texts.h"

#include <QScopeGuard>

namespace {

constexpr double SetupTimeout = 5;

void AddRelays(const ZelkMxConfig& config, MXSetupData& setup)
{
    for (const MXSetupChannelInfo& relay : setup.channels) {
        if (relay.kind != MXChannelKind::AlarmRelay)
            continue;
        const auto& relayOf = config.channels[relay.channel - 1].relayOf;
        for (MXSetupChannelInfo& channel : setup.channels) {
            for (int level = 0; level < ZELK_MX_ALARMS; ++level) {
                if (relayOf[level][channel.channel - 1])
                    channel.alarms[level].relays.push_back(relay.channel);
            }
        }
    }
}

void ApplyRelay(const MXSetupData& setup, const MXSetupChannelInfo& relay, ZelkMxChannel& target)
{
    for (int level = 0; level < ZELK_MX_ALARMS; ++level) {
        std::ranges::fill(target.relayOf[level], 0);
        for (const MXSetupChannelInfo& channel : setup.channels) {
            const std::vector<unsigned>& relays = channel.alarms[level].relays;
            if (MXIsChannelNumber(channel.channel) && std::ranges::count(relays, relay.channel) > 0)
                target.relayOf[level][channel.channel - 1] = 1;
        }
    }
}

void ApplyChannel(const MXSetupChannelInfo& channel, ZelkMxChannel& target)
{
    target.range = channel.range;
    target.decimals = channel.scaleDecimals;
    target.scaled = channel.isScaled;
    if (channel.isScaled) {
        target.scaleLow = channel.scaleLow;
        target.scaleHigh = channel.scaleHigh;
    }
    target.burnout = channel.burnout;
    target.filter = channel.filter;
    target.reference = channel.reference;
    target.externalJunction = channel.externalJunction;
    target.junctionVoltage = channel.junctionVoltage;
    target.spanLow = channel.spanLow;
    target.spanHigh = channel.spanHigh;
    for (int level = 0; level < ZELK_MX_ALARMS; ++level) {
        const MXSetupAlarm& alarm = channel.alarms[level];
        target.alarms[level] = {alarm.type, alarm.value, alarm.release};
    }
}

std::optional<MXSetupData> ReadUnitSetup(int index)
{
    if (!CheckDeviceCommunication(index))
        return std::nullopt;
    const OpenedDevice opened(index, SetupTimeout);
    ZelkMxConfig config{};
    if (!opened || !MXUnit::Of(index).Call(&ZelkMxFunctions::getConfig, &config))
        return std::nullopt;
    return MakeMXSetup(config);
}

/// `DEV_STATUS_EXCEPTION` when the unit refuses the setup.
DeviceStatus SendToUnit(int index, const MXSetupData& setup)
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index, SetupTimeout);
    MXUnit& unit = MXUnit::Of(index);
    ZelkMxConfig config{};
    if (!opened || !unit.Call(&ZelkMxFunctions::setTimeout, MXUnit::SetupTimeout) ||
        !unit.Call(&ZelkMxFunctions::getConfig, &config))
        return DEV_STATUS_ERROR;
    ApplyMXSetup(setup, config);
    const bool isTaken = unit.Call(&ZelkMxFunctions::setConfig, &config);
    const bool areOutputsTaken = unit.Call(&ZelkMxFunctions::setOutputs, std::as_const(config).outputs);
    unit.RestoreTimeout(GetDevice(index));
    return isTaken && areOutputsTaken ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}

} // namespace

MXSetupChannelInfo MakeMXSetupChannel(const ZelkMxConfig& config, int channel)
{
    const ZelkMxChannel& source = config.channels[channel - 1];
    const ZelkMxOutput& output = config.outputs[channel - 1];
    MXSetupChannelInfo info;
    info.active = source.valid;
    info.attribute = source.attribute;
    info.channel = channel;
    info.range = source.range;
    info.kind = static_cast<MXChannelKind>(source.kind);
    info.scaleDecimals = source.decimals;
    info.isScaled = source.scaled;
    info.burnout = source.burnout;
    info.filter = source.filter;
    info.reference = source.reference;
    info.externalJunction = source.externalJunction;
    info.junctionVoltage = source.junctionVoltage;
    info.spanLow = source.spanLow;
    info.spanHigh = source.spanHigh;
    info.scaleLow = source.scaleLow;
    info.scaleHigh = source.scaleHigh;
    info.deEnergize = source.deEnergize;
    info.hold = source.hold;
    for (int level = 0; level < ZELK_MX_ALARMS; ++level)
        info.alarms[level] = {source.alarms[level].type, source.alarms[level].on, source.alarms[level].off};
    info.unit = MXText(source.unit);
    info.comment = MXText(source.comment);
    info.tag = MXText(source.tag);
    info.powerOnChoice = output.powerOnChoice;
    info.errorChoice = output.errorChoice;
    info.preset = output.preset;
    // Relays for alarms have no switch of their own.
    if (MXFindModule(MXModuleCodeAt(config, MXSlotOfChannel(channel))) == MXModuleKind::DigitalOutputs &&
        !info.active) {
        info.active = true;
        info.kind = MXChannelKind::AlarmRelay;
    }
    return info;
}

MXSetupData MakeMXSetup(const ZelkMxConfig& config)
{
    MXSetupData setup;
    setup.deviceType = DeviceType::MX100;
    setup.temperatureUnit = config.temperatureUnit;
    setup.serialNumber = MXText(config.serial);
    for (int slot = 0; slot < MXSlotCount; ++slot) {
        const int channels = std::clamp(config.modules[slot].channels, 0, MXNumbersPerSlot);
        setup.modules[slot] = {MXModuleCodeAt(config, slot), channels};
        for (int channel = MXFirstChannelOfSlot(slot); channel < MXFirstChannelOfSlot(slot) + channels; ++channel) {
            if (config.channels[channel - 1].exists)
                setup.channels.push_back(MakeMXSetupChannel(config, channel));
        }
    }
    AddRelays(config, setup);
    return setup;
}

void ApplyMXSetup(const MXSetupData& setup, ZelkMxConfig& config)
{
    config.temperatureUnit = setup.temperatureUnit;
    for (const MXSetupChannelInfo& channel : setup.channels) {
        if (!MXIsChannelNumber(channel.channel) || !config.channels[channel.channel - 1].exists)
            continue;
        ZelkMxChannel& target = config.channels[channel.channel - 1];
        target.valid = channel.active;
        if (!channel.active)
            continue;
        const MXModuleKind module = setup.ModuleOfChannel(channel.channel);
        target.attribute = channel.attribute;
        target.kind = static_cast<int>(channel.kind);
        target.deEnergize = channel.deEnergize;
        target.hold = channel.hold;
        if (module == MXModuleKind::DigitalOutputs)
            ApplyRelay(setup, channel, target);
        else if (module != MXModuleKind::None)
            ApplyChannel(channel, target);
        if (module == MXModuleKind::AnalogOutputs)
            config.outputs[channel.channel - 1] = {channel.powerOnChoice, channel.errorChoice, channel.preset};
        SetMXText(target.unit, channel.unit);
        SetMXText(target.comment, channel.comment);
        SetMXText(target.tag, channel.tag);
    }
}

DeviceStatus SaveMXSetup(const DriverCall& call)
{
    const QString path = ReceivedSetupPath();
    const std::optional<MXSetupData> setup = ReadUnitSetup(call.index);
    if (setup && !WriteMXSetupFile(path, *setup)) {
        ServiceMessage(text::OperationFailed);
        return DEV_STATUS_ERROR;
    }
    call.block.status = setup ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
    AskDeviceSetupFileName(call.block, path);
    return call.block.status;
}

DeviceStatus MXRestoreSetup(const DriverCall& call)
{
    const int index = call.index;
    if (IsDeviceInUse(index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    const QString path = SelectDeviceSetupFile(index, text::SendSetup);
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    MXSetupData setup;
    if (!ReadMXSetupFile(path, call.device.type, setup)) {
        ServiceMessage(text::FileWasModified);
        return DEV_STATUS_ERROR;
    }
    call.block.fileName = path;
    if (!CheckDeviceCommunication(index, TestReport::OnFailure))
        return DEV_STATUS_ERROR;
    SuspendOnline(index);
    const auto resume = qScopeGuard([index] { ResumeDevice(index); });
    const DeviceStatus status = SendToUnit(index, setup);
    // The unit may have taken a part of it.
    if (status != DEV_STATUS_ERROR)
        QueryDeviceInfo(index);
    if (status == DEV_STATUS_CONTINUE) {
        ServiceMessage(text::SetupWasSent);
    } else {
        AddDeviceMessage(MessageKind::SetupSendError, path, index);
        ServiceMessage(text::MessageSetupSendError);
    }
    return status;
}

DeviceStatus GetMXSetupItems(const DriverCall& call)
{
    MXSetupData setup;
    if (call.block.parameter != 0 && !call.device.lockedSetup.isEmpty()) {
        if (!ReadMXSetupFile(call.device.lockedSetup, call.device.type, setup))
            return DEV_STATUS_ERROR;
    } else if (std::optional<MXSetupData> received = ReadUnitSetup(call.index)) {
        setup = std::move(*received);
    } else {
        return DEV_STATUS_ERROR;
    }
    call.own.setupItems.clear();
    for (const MXSetupChannelInfo& channel : setup.channels) {
        QString tag = channel.tag;
        while (tag.endsWith(' '))
            tag.chop(1);
        call.own.setupItems += tag;
    }
    return DEV_STATUS_CONTINUE;
}
