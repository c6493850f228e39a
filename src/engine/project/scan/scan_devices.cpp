#include "engine/project/scan/scan_devices.h"

#include "common/connector.h"
#include "common/strings/characters.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_thread.h"
#include "engine/project/model/screen_items.h"
#include "engine/project/model/state/project_alarms.h"
#include "engine/project/scan/unique_colors.h"

#include <algorithm>
#include <climits>
#include <ranges>
#include <utility>

namespace {

constexpr int NoSlot = -1;

DeviceId DeviceOf(const ScanDeviceEntry& entry)
{
    return {entry.deviceType, entry.specifier};
}

/// Finds the entry of a device that delivers channels in constant time.
class SlotTable {
public:
    static bool CanHold(DeviceId device)
    {
        const int type = static_cast<int>(device.type);
        return type >= 0 && type < DeviceTypeLimit && device.specifier >= 1 && device.specifier <= MaxSpecifier;
    }

    int Find(DeviceId device) const { return CanHold(device) ? m_slots.value(Key(device), NoSlot) : NoSlot; }

    void Add(DeviceId device, int slot)
    {
        if (CanHold(device) && !m_slots.contains(Key(device)))
            m_slots.insert(Key(device), slot);
    }

private:
    static int Key(DeviceId device) { return device.specifier * DeviceTypeLimit + static_cast<int>(device.type); }

    QHash<int, int> m_slots;
};

ScanDeviceEntry MakeEntry(DeviceId device, int deviceIndex)
{
    ScanDeviceEntry entry;
    entry.deviceIndex = deviceIndex;
    entry.driverIndex = GetDriverIndexOfType(device.type);
    entry.deviceType = device.type;
    entry.specifier = device.specifier;
    entry.coding = GetScanDeviceDefaults(device.type);
    return entry;
}

/// What the project file, the device check and the camera driver have put into the device's former entry stays.
ScanDeviceEntry MakeChannelEntry(const CProject& project, DeviceId device, std::span<const ScanDeviceEntry> former)
{
    ScanDeviceEntry entry = MakeEntry(device, FindDevice(device.type, device.specifier));
    entry.use = ScanDeviceUse::Channels;
    const auto old = std::ranges::find(former, device, [](const ScanDeviceEntry& each) { return DeviceOf(each); });
    if (old == former.end())
        return entry;

    entry.identification = old->identification;
    entry.serialNumber = old->serialNumber;
    entry.imageExport = old->imageExport;
    entry.thermalRecorder = old->thermalRecorder;
    entry.thermalImageFile = old->thermalImageFile;
    if (project.HasRecordedData())
        entry.coding = old->coding;
    return entry;
}

bool HasNamedRecorderInput(const Channel& channel)
{
    const QString& input = channel.settings.inputName;
    return channel.settings.deviceType == GetDeviceFamily(DeviceType::WT130) &&
           (input.isEmpty() || !IsAsciiDigit(input.front().unicode()));
}

int DeviceIndexOf(const CProject& project, const Channel& channel, int slot)
{
    if (channel.IsMath())
        return channel.IsStored() ? MathSaveDeviceIndex : MathDeviceIndex;
    return slot == NoSlot ? NoDevice : project.scanDevices[slot].deviceIndex;
}

void BuildChannelEntries(CProject& project)
{
    const std::vector<ScanDeviceEntry> former = std::exchange(project.scanDevices, {});
    SlotTable table;
    for (Channel& channel : project.channels) {
        if (channel.IsMath())
            channel.settings.specifier = 1;
        const DeviceId device = DeviceOf(channel);
        int slot = table.Find(device);
        if (slot == NoSlot && channel.IsStored() && SlotTable::CanHold(device) &&
            project.scanDevices.size() < MaxScanDevices) {
            slot = static_cast<int>(project.scanDevices.size());
            table.Add(device, slot);
            project.scanDevices.push_back(MakeChannelEntry(project, device, former));
        }
        channel.prepared.scanDeviceSlot = std::max(slot, 0);
        channel.run.deviceIndex = DeviceIndexOf(project, channel, slot);
    }
}

void AddCombinedDevices(CProject& project)
{
    // By index, since the table grows meanwhile.
    for (std::size_t slot = 0; slot < project.scanDevices.size(); ++slot) {
        const int index = project.scanDevices[slot].deviceIndex;
        if (project.scanDevices[slot].deviceType != DeviceType::DV2D || !IsConfiguredDevice(index))
            continue;
        if (const auto* settings = dynamic_cast<const ThermalDriverSettings*>(GetDevice(index).driverSettings.get())) {
            for (const DeviceId input : settings->InputDevices())
                AddScanDevice(project, FindDevice(input.type, input.specifier), ScanDeviceUse::Shadow, false);
        }
    }
}

template <class Entry>
int DeviceOfPoint(const LockedIoList<Entry>& list, int index)
{
    const Entry* point = list.Find(index);
    return point ? point->deviceIndex : NoDevice;
}

void AddExternalInputDevice(CProject& project, const QString& inputName)
{
    const int index = DeviceOfPoint(DigitalInputList(), FindDigitalInput(inputName));
    // A device that runs by itself has its inputs read without being scanned.
    if (IsConfiguredDevice(index) && GetDevice(index).autoRun.autoRunMode == AutoRunMode::Off)
        AddScanDevice(project, index, ScanDeviceUse::Shadow, false);
}

void AddAnalogOutputDevice(CProject& project, const QString& name)
{
    if (!name.isEmpty())
        AddScanDevice(project, DeviceOfPoint(AnalogOutputList(), FindAnalogOutput(name)), ScanDeviceUse::None, true);
}

void AddActionOutputDevices(CProject& project, const AlarmLevelSettings& level)
{
    for (const int index : level.actions) {
        if (const AlarmActionInfo& action = project.settings.alarms.Action(index); action.type == ALARM_ACTION_OUTPUT) {
            const int device = DeviceOfPoint(DigitalOutputList(), FindDigitalOutput(action.text));
            AddScanDevice(project, device, ScanDeviceUse::None, true);
        }
    }
}

void AddChannelOutputDevices(CProject& project, const ChannelSettings& channel, bool hasOutputActions)
{
    for (const ChannelOutput& output : channel.outputs)
        AddAnalogOutputDevice(project, output.outputName);
    for (const AlarmAnalogOutput& output : channel.alarmAnalogOutputs) {
        if (output.enabled)
            AddAnalogOutputDevice(project, output.outputName);
    }
    if (!hasOutputActions)
        return;
    for (const AlarmLevelSettings& level : channel.levels) {
        if (level.enabled)
            AddActionOutputDevices(project, level);
    }
}

/// What an alarm has switched on may outlast its level and its action, until the next scan or an acknowledgement.
void AddWantedOutputDevices(CProject& project)
{
    const std::scoped_lock lock(project.alarms.outputLock);
    const auto outputs = DigitalOutputList();
    for (const int index : BitsToIntList(project.alarms.wantedOutputs, outputs.Count()))
        AddScanDevice(project, DeviceOfPoint(outputs, index), ScanDeviceUse::None, true);
}

constexpr int StatusSize = 1;
constexpr int CrcSize = 2;
constexpr int ChangedValueCountsSize = 3; ///< a reserved byte and the 16-bit channel count
constexpr int IndexEntryExtraSize = 11;

SlotTable ChannelDeviceSlots(const CProject& project)
{
    SlotTable table;
    for (int slot = 0; slot < std::ssize(project.scanDevices); ++slot) {
        if (project.scanDevices[slot].use == ScanDeviceUse::Channels)
            table.Add(DeviceOf(project.scanDevices[slot]), slot);
    }
    return table;
}

int ValueSize(const ScanDeviceEntry& entry)
{
    const DeviceValueFormat format = entry.coding.valueFormat;
    return format == DeviceValueFormat::ScaledInt24 || format == DeviceValueFormat::Float ? 4 : 2;
}

void AssignMissingIds(CProject& project)
{
    std::int64_t next = GetNextChannelId(project);
    for (Channel& channel : project.channels) {
        if (channel.settings.uniqueId == 0)
            channel.settings.uniqueId = static_cast<int>(std::min<std::int64_t>(next++, INT_MAX));
    }
}

std::vector<Channel*> BlockOrder(CProject& project, const SlotTable& table)
{
    const bool byId = project.settings.format.indexMode == IndexMode::ByUniqueId;
    std::vector<std::pair<int, Channel*>> sorted;
    sorted.reserve(project.channels.Count());
    for (Channel& channel : project.channels) {
        if (channel.IsStored())
            sorted.emplace_back(byId ? channel.settings.uniqueId : table.Find(DeviceOf(channel)), &channel);
    }
    std::ranges::stable_sort(sorted, {}, &std::pair<int, Channel*>::first);
    const auto channels = std::views::values(sorted);
    return {channels.begin(), channels.end()};
}

void StoreBlockLayout(CProject& project, std::vector<Channel*> order)
{
    ScanLayout& layout = project.layout;
    layout.order = std::move(order);
    layout.storedChannelCount = static_cast<int>(layout.order.size());
    layout.mathChannelCount = project.channels.Count() - layout.storedChannelCount;
    for (int position = 0; position < layout.storedChannelCount; ++position)
        layout.order[position]->prepared.scanPosition = position;

    const bool changedValues = project.settings.format.saveMode == SaveMode::ChangedValues;
    layout.changedValueHeaderSize = changedValues ? layout.timeFieldSize + ChangedValueCountsSize : 0;
    layout.presenceBitsSize = changedValues ? static_cast<int>(BitBufferSize(layout.storedChannelCount)) : 0;
    layout.blockLength = layout.recordLength + (changedValues ? ChangedValueCountsSize + layout.presenceBitsSize : 0);
    layout.indexEntryLength = layout.timeFieldSize + IndexEntryExtraSize;
}

} // namespace

void InitScanDevices(CProject& project)
{
    AssertProjectThread(project);
    if (project.channels.IsEmpty()) {
        project.layout.order.clear();
        return;
    }
    BuildChannelEntries(project);
    const auto isMissing = [](const Channel& channel) { return channel.run.deviceIndex == NoDevice; };
    project.run.condition.Assign(ProjectState::DeviceMissing, std::ranges::any_of(project.channels, isMissing));
    if (std::ranges::any_of(project.channels, HasNamedRecorderInput))
        project.run.condition.Set(ProjectState::NamedRecorderInputs);

    LayoutScanBlock(project);
    CollectOutputDevices(project);
    AssignUniqueColors(project);
}

void AddScanDevice(CProject& project, int deviceIndex, ScanDeviceUse use, bool outputUse)
{
    if (!IsConfiguredDevice(deviceIndex))
        return;
    int slot = GetScanDeviceSlot(project, deviceIndex);
    if (slot == NoSlot) {
        if (project.scanDevices.size() >= MaxScanDevices)
            return;
        slot = static_cast<int>(project.scanDevices.size());
        project.scanDevices.push_back(MakeEntry(GetDevice(deviceIndex).Id(), deviceIndex));
    }
    ScanDeviceEntry& entry = project.scanDevices[slot];
    if (entry.use == ScanDeviceUse::None)
        entry.use = use;
    entry.outputUse |= outputUse;
}

void CollectOutputDevices(CProject& project)
{
    AddCombinedDevices(project);
    const ExternalStartStop& external = project.settings.external;
    if (external.startEnabled)
        AddExternalInputDevice(project, external.startInput);
    if (external.stopEnabled)
        AddExternalInputDevice(project, external.stopInput);

    const bool hasOutputActions =
        std::ranges::count(project.settings.alarms.actions, ALARM_ACTION_OUTPUT, &AlarmActionInfo::type) > 0;
    for (const Channel& channel : project.channels)
        AddChannelOutputDevices(project, channel.settings, hasOutputActions);
    AddWantedOutputDevices(project);
    for (const QString& name : DigitalOutputNames(project.settings.screens))
        AddScanDevice(project, DeviceOfPoint(DigitalOutputList(), FindDigitalOutput(name)), ScanDeviceUse::None, true);
    for (const QString& name : AnalogOutputNames(project.settings.screens))
        AddAnalogOutputDevice(project, name);
    for (const ShadowDeviceInfo& wish : project.shadowDevices)
        AddScanDevice(project, wish.deviceIndex, wish.use, wish.outputUse);
}

void RemoveShadowDevices(CProject& project)
{
    std::vector<ScanDeviceEntry>& entries = project.scanDevices;
    entries.erase(std::ranges::find(entries, ScanDeviceUse::Shadow, &ScanDeviceEntry::use), entries.end());
    project.shadowDevices.clear();
}

int GetScanDeviceSlot(const CProject& project, int deviceIndex)
{
    const auto found = std::ranges::find(project.scanDevices, deviceIndex, &ScanDeviceEntry::deviceIndex);
    return found != project.scanDevices.end() ? static_cast<int>(found - project.scanDevices.begin()) : NoSlot;
}

int LayoutScanBlock(CProject& project, bool writeOffsets)
{
    const DataFormat& format = project.settings.format;
    if (writeOffsets)
        AssignMissingIds(project);
    const SlotTable table = ChannelDeviceSlots(project);
    std::vector<Channel*> order = BlockOrder(project, table);

    project.layout.timeFieldSize = GetValueStorageSize(format.indexType);
    int length = project.layout.timeFieldSize;
    for (Channel* channel : order) {
        const int slot = table.Find(DeviceOf(*channel));
        if (writeOffsets)
            channel->run.scanOffset = slot == NoSlot ? 0 : length + StatusSize;
        if (slot != NoSlot)
            length += StatusSize + ValueSize(project.scanDevices[slot]);
    }
    project.layout.recordLength = length + (format.blockCrc ? CrcSize : 0);
    if (writeOffsets)
        StoreBlockLayout(project, std::move(order));
    return project.layout.recordLength;
}

bool CanReadBlocksOf(const CProject& recorder, const CProject& reader)
{
    const auto idOf = [](const Channel* channel) { return channel->settings.uniqueId; };
    const SaveMode mode = reader.settings.format.saveMode;
    const auto [recorded, read] = std::ranges::mismatch(recorder.layout.order, reader.layout.order, {}, idOf, idOf);
    return recorder.settings.format.saveMode == mode && recorded == recorder.layout.order.end() &&
           (mode == SaveMode::ChangedValues || read == reader.layout.order.end());
}
