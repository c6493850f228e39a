#include "engine/devices/io_lists/digital_outputs.h"

#include "common/connector.h"
#include "common/log/log.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/web_notifications.h"

#include <QHash>
#include <QSet>

#include <algorithm>

namespace {

/// One bit for each entry of the digital output list, whose lock guards all this.
struct OutputStates {
    BitBuffer current;
    BitBuffer requested;
    BitBuffer forced;
    QHash<QString, Flags<OutputBlocking>> blocking;
    QHash<QString, bool> sent; ///< by name: as this run of the program has last switched the output itself
};
OutputStates outputStates;

/// One update at a time, so that the devices get the states in the order in which they were worked out. Taken before
/// the lock of the list.
std::recursive_mutex updateMutex;

struct Update {
    int device;
    OutputUpdate mode;
    BitBuffer wanted;

    bool Covers(const DigitalOutputInfo& output) const { return device < 0 || output.deviceIndex == device; }
};

/// These write to the nodes of the analog outputs.
bool IsAnalogTwin(const DigitalOutputInfo& output)
{
    return output.type == DeviceType::OPC || output.type == DeviceType::OPCUA || output.type == DeviceType::MQTT;
}

/// Whether the node still has what the digital output has put there. It may as well be a set point.
bool HoldsSwitchedState(const DigitalOutputInfo& output)
{
    if (!outputStates.sent.contains(output.name))
        return false;
    const auto list = AnalogOutputList();
    return std::any_of(list.begin(), list.end(), [&output](const AnalogOutputInfo& analog) {
        return analog.deviceIndex == output.deviceIndex && analog.outputNumber == output.outputNumber &&
               analog.value == static_cast<float>(outputStates.sent.value(output.name));
    });
}

bool IsDue(const Update& update, const DigitalOutputInfo& output)
{
    const int bit = output.listIndex;
    if (TestBit(outputStates.forced, bit))
        return true;
    const bool isUnchanged = TestBit(update.wanted, bit) == TestBit(outputStates.current, bit);
    if (isUnchanged && (update.mode == OutputUpdate::Changes || (IsAnalogTwin(output) && !HoldsSwitchedState(output))))
        return false;
    return update.device < 0 ? GetDevice(output.deviceIndex).inUse.load() : update.Covers(output);
}

bool PassesBlocking(const Update& update, const DigitalOutputInfo& output)
{
    const Flags<OutputBlocking> blocking = outputStates.blocking.value(output.name);
    const bool blocked = blocking.Has(OutputBlocking::Always) ||
                         (update.mode == OutputUpdate::AfterReconnect && blocking.Has(OutputBlocking::AfterReconnect));
    WriteTrace(output.name, blocked ? "Blocking DO" : "Setting DO");
    return !blocked;
}

/// The present outputs of one device that follow each other from `first` on.
int GroupSize(const LockedIoList<DigitalOutputInfo>& list, int first)
{
    const DigitalOutputInfo& head = *list.Find(first);
    const auto end = std::find_if(list.begin() + first, list.end(), [&head](const DigitalOutputInfo& output) {
        return !output.present || output.type != head.type || output.specifier != head.specifier;
    });
    return static_cast<int>(end - list.begin()) - first;
}

/// Nothing when none of its outputs is to be switched.
std::optional<DigitalOutputGroup> MakeGroup(const Update& update, const LockedIoList<DigitalOutputInfo>& list,
                                            int first, int count)
{
    DigitalOutputGroup group{first, count, AllocBitBuffer(count), AllocBitBuffer(count)};
    bool anyToSend = false;
    for (int position = 0; position < count; ++position) {
        const DigitalOutputInfo& output = *list.Find(first + position);
        const bool send = IsDue(update, output) && PassesBlocking(update, output);
        SetBit(group.setMask, position, send);
        SetBit(group.states, position, TestBit(update.wanted, output.listIndex));
        ClearBit(outputStates.forced, output.listIndex);
        anyToSend |= send;
    }
    return anyToSend ? std::optional(std::move(group)) : std::nullopt;
}

void NoteAsSwitched(const Update& update, const LockedIoList<DigitalOutputInfo>& list,
                    const std::vector<DigitalOutputGroup>& groups)
{
    const auto takeOver = [&update](int bit) { SetBit(outputStates.current, bit, TestBit(update.wanted, bit)); };
    // A change that waits for another running device has not been sent yet, and must still count as one.
    for (const DigitalOutputInfo& output : list) {
        if (update.Covers(output) || !GetDevice(output.deviceIndex).inUse)
            takeOver(output.listIndex);
    }
    for (const DigitalOutputGroup& group : groups) {
        for (const int bit : BitsToIntList(group.setMask, group.count, group.first)) {
            takeOver(bit);
            outputStates.sent.insert(list.Find(bit)->name, TestBit(update.wanted, bit));
        }
    }
}

std::vector<DigitalOutputGroup> PlanUpdate(Update update)
{
    const auto list = DigitalOutputList();
    for (const int bit : BitsToIntList(outputStates.requested, list.Count()))
        SetBit(update.wanted, bit);
    std::vector<DigitalOutputGroup> groups;
    for (int first = 0; first < list.Count();) {
        const int count = GroupSize(list, first);
        if (auto group = MakeGroup(update, list, first, count))
            groups.push_back(std::move(*group));
        first += std::max(count, 1);
    }
    NoteAsSwitched(update, list, groups);
    return groups;
}

void NotifyWatchers(bool anySent)
{
    Connected<DigitalOutputWatchers>().DigitalOutputsUpdated();
    Connected<RemoteServer>().MarkOutputsChanged();
    if (anySent)
        Connected<WebNotifications>().SetSessionUpdateFlags(WebUpdate::AlarmsAndOutputs);
}

} // namespace

bool SetDigitalOutputByName(const QString& name, bool on, bool force)
{
    for (const DigitalOutputInfo& output : DigitalOutputList()) {
        if (output.name.compare(name, Qt::CaseInsensitive) == 0)
            return RequestDigitalOutput(output.listIndex, on, force) && IsOffered(output);
    }
    return false;
}

bool RequestDigitalOutput(int listIndex, bool on, bool force)
{
    const auto list = DigitalOutputList();
    if (!list.Find(listIndex))
        return false;
    SetBit(outputStates.requested, listIndex, on);
    if (force)
        SetBit(outputStates.forced, listIndex);
    return true;
}

void ForceDigitalOutput(int listIndex)
{
    const auto list = DigitalOutputList();
    if (list.Find(listIndex))
        SetBit(outputStates.forced, listIndex);
}

bool RenewUnknownDigitalOutput(const QString& name)
{
    const auto list = DigitalOutputList();
    const DigitalOutputInfo* output = list.Find(FindDigitalOutput(name));
    if (!output || !GetDevice(output->deviceIndex).inUse || outputStates.sent.contains(output->name))
        return false;
    SetBit(outputStates.forced, output->listIndex);
    return true;
}

bool RenewDigitalOutputsLeftOn(int deviceIndex)
{
    const auto list = DigitalOutputList();
    bool any = false;
    for (const DigitalOutputInfo& output : list) {
        if (output.deviceIndex != deviceIndex || !TestBit(outputStates.current, output.listIndex))
            continue;
        SetBit(outputStates.forced, output.listIndex);
        any = true;
    }
    return any;
}

void ClearRequestedDigitalOutputs()
{
    const auto list = DigitalOutputList();
    std::ranges::fill(outputStates.requested, 0);
    for (const DigitalOutputInfo& output : list) {
        // To open a device that is away would take its time-out.
        if (outputStates.sent.value(output.name) && !GetDevice(output.deviceIndex).reported)
            SetBit(outputStates.forced, output.listIndex);
    }
}

bool IsDigitalOutputSet(const QString& name, const CProject* project)
{
    if (project) {
        if (const std::optional<bool> remote = Connected<DeviceProjectHooks>().RemoteDigitalOutputState(*project, name))
            return *remote;
    }
    const auto list = DigitalOutputList();
    const int index = FindDigitalOutput(name);
    return index >= 0 && TestBit(outputStates.current, index);
}

BitBuffer DigitalOutputStates()
{
    const auto list = DigitalOutputList();
    return outputStates.current;
}

bool SetDigitalOutputBlocking(const QString& name, Flags<OutputBlocking> mode)
{
    const auto list = DigitalOutputList();
    if (FindDigitalOutput(name) < 0)
        return false;
    outputStates.blocking[name] = mode;
    return true;
}

void SetDigitalOutputs(int device, OutputUpdate mode)
{
    const std::scoped_lock lock(updateMutex);
    const int count = DigitalOutputList().Count();
    if (count == 0)
        return;
    Update update{device, mode, AllocBitBuffer(count)};
    Connected<DeviceMeasurementHooks>().AddWantedDigitalOutputs(update.wanted);
    const std::vector<DigitalOutputGroup> groups = PlanUpdate(std::move(update));
    for (const DigitalOutputGroup& group : groups)
        SendDeviceDigitalOutputs(group);
    NotifyWatchers(!groups.empty());
}

void SendDeviceDigitalOutputs(const DigitalOutputGroup& group)
{
    DeviceCommandBlock block(DEV_CMD_SET_DIGITAL_OUTPUTS);
    {
        const auto list = DigitalOutputList();
        const DigitalOutputInfo* first = list.Find(group.first);
        if (!first)
            return;
        block.deviceIndex = first->deviceIndex;
    }
    block.outputs = group;
    ProcessDeviceCommand(nullptr, block);
    GetDevice(block.deviceIndex).outputsSent = true;
}

void RebuildDigitalOutputStates(bool keepPlaces, const std::function<void()>& rebuildList)
{
    const std::scoped_lock lock(updateMutex);
    QSet<QString> requested;
    for (const DigitalOutputInfo& output : DigitalOutputList()) {
        if (!keepPlaces && TestBit(outputStates.requested, output.listIndex))
            requested.insert(output.name);
    }
    rebuildList();
    const auto list = DigitalOutputList();
    for (BitBuffer* bits : {&outputStates.current, &outputStates.requested}) {
        if (!keepPlaces)
            bits->clear();
        bits->resize(BitBufferSize(list.Count()));
    }
    outputStates.forced = AllocBitBuffer(list.Count());
    if (keepPlaces)
        return;
    // One that was switched on by hand stays on between two measurements.
    for (const DigitalOutputInfo& output : list) {
        const bool isOn = outputStates.sent.value(output.name);
        SetBit(outputStates.current, output.listIndex, isOn);
        SetBit(outputStates.requested, output.listIndex, isOn && requested.contains(output.name));
    }
}
