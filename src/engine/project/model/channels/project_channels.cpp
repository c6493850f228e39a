#include "engine/project/model/channels/project_channels.h"

#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/default_colors.h"
#include "engine/project/model/channels/formula_references.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_thread.h"
#include "engine/project/model/texts.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"

#include <algorithm>
#include <climits>
#include <set>

namespace {

constexpr int SelectionWindowExtraWidth = 200;

int DefaultDeviceIndex()
{
    for (int index = 0; index < DeviceCount(); ++index) {
        const DeviceInterfaceData& device = GetDevice(index);
        if (device.active && !device.channelNames.isEmpty())
            return index;
    }
    return 0;
}

template <typename Predicate>
Channel* FindChannelIf(CProject& project, Predicate matches)
{
    const auto found = std::ranges::find_if(project.channels, matches);
    return found != project.channels.end() ? &*found : nullptr;
}

bool SortsByTag()
{
    return Settings()->display.channelSortMode == ChannelSortMode::ByTag;
}

/// Tags are ordered by their bytes in the code page.
QByteArray SortKey(const Channel* channel)
{
    return ToStoredText(channel->settings.tag);
}

void SortByTag(std::vector<Channel*>& channels)
{
    std::vector<std::pair<QByteArray, Channel*>> keyed;
    keyed.reserve(channels.size());
    for (Channel* channel : channels)
        keyed.emplace_back(SortKey(channel), channel);
    std::stable_sort(keyed.begin(), keyed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    std::ranges::transform(keyed, channels.begin(), [](const auto& entry) { return entry.second; });
}

QString ChoiceLine(const Channel& channel)
{
    return Format("%3d: %s", channel.number, channel.settings.tag);
}

QString DeviceIdentification(const CProject& project, const Channel& channel)
{
    const auto slot = static_cast<std::size_t>(channel.prepared.scanDeviceSlot);
    return !channel.IsMath() && slot < project.scanDevices.size() ? project.scanDevices[slot].identification
                                                                  : QString();
}

} // namespace

Channel MakeDefaultChannel()
{
    Channel channel;
    channel.run.deviceIndex = DefaultDeviceIndex();
    const DeviceInterfaceData& device = GetDevice(channel.run.deviceIndex);
    channel.settings.deviceType = device.type;
    channel.settings.specifier = device.specifier;
    channel.settings.color = TakeNextChannelColor();
    return channel;
}

Channel& AddChannel(CProject& project)
{
    AssertProjectThread(project);
    return project.channels.Append(MakeDefaultChannel());
}

Channel& InsertChannelBefore(CProject& project, const Channel& channel)
{
    AssertProjectThread(project);
    return project.channels.Insert(channel.number - 1, MakeDefaultChannel());
}

Channel* GetChannel(CProject& project, int number)
{
    return project.channels.Find(number);
}

const Channel* GetChannel(const CProject& project, int number)
{
    return project.channels.Find(number);
}

Channel* FindChannelById(CProject& project, int uniqueId)
{
    // Ids mostly equal the numbers, which spares callers that look up every channel a search for each.
    if (Channel* likely = project.channels.Find(uniqueId); likely && likely->settings.uniqueId == uniqueId)
        return likely;
    return FindChannelIf(project, [&](const Channel& channel) { return channel.settings.uniqueId == uniqueId; });
}

Channel* FindChannelByAddress(CProject& project, DeviceType type, int specifier, const QString& inputName)
{
    return FindChannelIf(project, [&](const Channel& channel) {
        const ChannelSettings& settings = channel.settings;
        return settings.deviceType == type && settings.specifier == specifier && settings.inputName == inputName;
    });
}

ChannelEventInfo* FindChannelEvent(CProject& project, int channelNumber, TimeValue time)
{
    Channel* channel = project.channels.Find(channelNumber);
    if (!channel)
        return nullptr;
    const auto found = std::ranges::find(channel->events, time, &ChannelEventInfo::time);
    return found != channel->events.end() ? &*found : nullptr;
}

int GetNextChannelId(const CProject& project)
{
    int largest = 0;
    for (const Channel& channel : project.channels)
        largest = std::max(largest, channel.settings.uniqueId);
    return std::min(largest, INT_MAX - 1) + 1;
}

void AddChannelSorted(std::vector<Channel*>& list, Channel* channel)
{
    if (!channel)
        return;
    auto place = list.end();
    if (SortsByTag()) {
        const QByteArray key = SortKey(channel);
        place = std::ranges::find_if(list, [&](const Channel* entry) { return SortKey(entry) > key; });
    }
    list.insert(place, channel);
}

std::vector<Channel*> SortedChannels(CProject& project, const BitBuffer& subset)
{
    std::vector<Channel*> channels;
    for (Channel& channel : project.channels) {
        if (subset.empty() || TestBit(subset, channel.number - 1))
            channels.push_back(&channel);
    }
    if (SortsByTag())
        SortByTag(channels);
    return channels;
}

void ValidateChannelNumbers(const CProject& project, std::vector<int>& positions)
{
    std::erase_if(positions, [&](int position) { return position < 0 || position >= project.channels.Count(); });
}

QStringList ChannelChoiceLines(const CProject& project)
{
    QStringList lines;
    for (const Channel& channel : project.channels)
        lines.append(ChoiceLine(channel));
    return lines;
}

QStringList ChannelChoiceLines(const CProject& project, std::span<const int> numbers)
{
    QStringList lines;
    for (const int number : std::set<int>(numbers.begin(), numbers.end())) {
        if (const Channel* channel = project.channels.Find(number))
            lines.append(ChoiceLine(*channel));
    }
    return lines;
}

Channel* SelectChannels(CProject& project, const QString& title, const BitBuffer& subset, int preselectedNumber)
{
    QStringList lines;
    std::vector<int> numbers;
    int preselected = -1;
    for (const Channel* channel : SortedChannels(project, subset)) {
        if (channel->number == preselectedNumber)
            preselected = static_cast<int>(lines.size());
        lines.append(ChoiceLine(*channel) + u' ' + channel->settings.comment);
        numbers.push_back(channel->number);
    }
    const QString caption = title.isEmpty() ? LoadResourceText(text::SelectChannel) : title;
    // A configuration may be taken over while the window is open.
    EditedChannels channels(project);
    const int chosen = RunSelectionWindow(lines, caption, preselected, SelectionWindowExtraWidth);
    if (chosen < 0 || chosen >= std::ssize(numbers))
        return nullptr;
    const auto renumber = channels.TakeRenumbering();
    return project.channels.Find(renumber ? (*renumber)(numbers[chosen]) : numbers[chosen]);
}

bool ShiftFormulaChannelNumbers(Channel& channel, int firstNumber, int difference)
{
    // Also one that is switched off: switched on again, it would read other channels.
    const qsizetype length = channel.settings.formula.size();
    if (length == 0)
        return true;
    bool succeeded = true;
    const ChannelRenumbering shift = [&](int number) {
        if (number < firstNumber)
            return number;
        const std::int64_t shifted = std::int64_t{number} + difference;
        succeeded &= shifted >= 1;
        return static_cast<int>(std::min<std::int64_t>(shifted, INT_MAX));
    };
    const QString formula = RewriteChannelReferences(channel.settings.formula, shift);
    if (formula.size() > std::max<qsizetype>(length, MaxFormulaLength))
        return false;
    ChangeMathString(channel, formula);
    return succeeded;
}

int CountCameraDevices(const CProject& project)
{
    std::set<std::pair<DeviceType, int>> cameras;
    for (const Channel& channel : project.channels) {
        if (IsThermalCameraType(channel.settings.deviceType))
            cameras.emplace(channel.settings.deviceType, channel.settings.specifier);
    }
    return static_cast<int>(cameras.size());
}

QStringList GetThermalDevices(const CProject& project)
{
    std::vector<std::pair<DeviceType, int>> devices;
    std::set<int> usedIndexes;
    for (const Channel& channel : project.channels) {
        const std::pair device(channel.settings.deviceType, channel.settings.specifier);
        if (std::ranges::count(devices, device) == 0) {
            devices.push_back(device);
            usedIndexes.insert(FindDevice(device.first, device.second));
        }
    }
    QStringList names;
    for (const auto& [type, specifier] : devices) {
        if (!IsThermalCameraType(type))
            continue;
        const int index = FindDevice(type, specifier);
        const int combining = index < 0 ? -1 : GetDevice(index).combiningDevice;
        if (combining < 0 || !usedIndexes.contains(combining))
            names += GetDeviceName(type, specifier);
    }
    return names;
}

int CountDigitalChannels(const CProject& project)
{
    return static_cast<int>(std::ranges::count_if(
        project.channels, [](const Channel& channel) { return channel.settings.display.Has(DisplayFlag::Digital); }));
}

bool HasMatchingInput(const CProject& project, const Channel& channel, const CProject& other,
                      const Channel& otherChannel)
{
    const QString identification = DeviceIdentification(project, channel);
    if (identification.isEmpty() || identification != DeviceIdentification(other, otherChannel))
        return false;
    return std::ranges::any_of(
        other.channels, [&](const Channel& each) { return each.settings.inputName == channel.settings.inputName; });
}
