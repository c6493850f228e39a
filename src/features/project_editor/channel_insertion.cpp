#include "features/project_editor/channel_insertion.h"

#include "common/busy.h"
#include "common/connector.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/change/project_copy.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "features/project_editor/grid_cells.h"
#include "features/project_editor/texts.h"

#include <algorithm>

namespace {

bool HasFixedBlocks(const ConfigSession& session)
{
    return session.editProject->settings.format.saveMode == SaveMode::FixedBlocks;
}

/// Whether another stored channel would make the recorded blocks unreadable.
bool IsBlockLayoutFixed(const ConfigSession& session)
{
    return HasFixedBlocks(session) && (session.document->IsMeasuring() || session.document->HasRecordedData());
}

std::optional<int> FindInsertPlace(const ConfigSession& session, InsertPosition position)
{
    if (position == InsertPosition::Top || session.Channels().IsEmpty())
        return 0;
    if (position == InsertPosition::Bottom)
        return session.Channels().Count();
    const std::vector<Channel*> marked = session.MarkedChannels();
    if (!marked.empty())
        return marked.front()->number - 1;
    ShowMessage(text::GridMarkOneChannel);
    return std::nullopt;
}

void SetDevice(ChannelSettings& settings, DeviceId device)
{
    settings.deviceType = device.type;
    settings.specifier = device.specifier;
}

void ChooseDevice(const ConfigSession& session, Channel& channel, DeviceId wanted)
{
    ChannelSettings& settings = channel.settings;
    if (IsBlockLayoutFixed(session) || !session.editProject->settings.zeroMeasurement.records.empty()) {
        SetDevice(settings, {DeviceType::MATH, 1});
        return;
    }
    const auto completed = [wanted](DeviceId base) {
        return DeviceId{wanted.type != DeviceType::None ? wanted.type : base.type,
                        wanted.specifier != 0 ? wanted.specifier : base.specifier};
    };
    SetDevice(settings, completed(DeviceOf(channel)));
    if (!channel.IsMath() && !session.Describe(DeviceOf(channel)) && !session.Devices().empty())
        SetDevice(settings, completed(session.Devices().front().Id()));
}

void ChooseNextInput(const ConfigSession& session, Channel& channel)
{
    ChannelSettings& settings = channel.settings;
    const DeviceInterfaceData* device = session.Describe(DeviceOf(channel));
    if (!device)
        return;
    const qsizetype input = device->channelNames.indexOf(settings.inputName);
    if (input >= 0 && input + 1 < device->channelNames.size()) {
        settings.inputName = device->channelNames[input + 1];
        return;
    }
    for (const DeviceInterfaceData& next : session.Devices().subspan(device - session.Devices().data() + 1)) {
        if (next.active && !next.channelNames.isEmpty()) {
            SetDevice(settings, next.Id());
            settings.inputName = next.channelNames.first();
            return;
        }
    }
    settings.inputName = device->channelNames.value(0);
}

Channel MakeChannelAfter(const ConfigSession& session, const Channel* model, DeviceId device, const QString& inputName)
{
    Channel channel = MakeDefaultChannel();
    if (model) {
        const Color ownColor = channel.settings.color;
        channel.settings = CopyChannel(*model, {}).settings;
        channel.settings.color = ownColor;
    }
    ChannelSettings& settings = channel.settings;
    settings.options.Clear(ChannelOption::MathOn);
    settings.tag.clear();
    settings.comment.clear();
    settings.userColumns = {};

    ChooseDevice(session, channel, device);
    if (channel.IsMath())
        UpdateChannelName(session, channel);
    else if (!inputName.isEmpty())
        settings.inputName = inputName.left(MaxInputNameLength);
    else
        ChooseNextInput(session, channel);
    return channel;
}

void Insert(ConfigSession& session, int place, const std::vector<Channel>& channels)
{
    CProject& project = *session.editProject;
    const bool appended = place == project.channels.Count();
    const int count = static_cast<int>(channels.size());
    for (int index = 0; index < count; ++index) {
        Channel channel;
        channel.settings = channels[index].settings;
        channel.settings.uniqueId = 0;
        channel.settings.sqlColumnName.clear();
        channel.run.deviceIndex =
            FindDevice(channel.settings.deviceType, channel.settings.specifier, session.Devices());
        project.channels.Insert(place + index, std::move(channel));
    }
    bool formulasShifted = true;
    if (appended) {
        ShiftGroupMembers(project, place, count);
    } else {
        ShiftChannelReferences(project, place + 1, count);
        formulasShifted = ShiftFormulaChannelNumbers(project, place + 1, count);
    }
    if (place < std::ssize(session.channelMarks))
        session.channelMarks.insert(session.channelMarks.begin() + place, count, 0);
    session.mathModified = true;
    session.channelListChanged = true;
    session.SetModified();
    if (!formulasShifted)
        ShowMessage(QStringLiteral("A formula would become too long and still has the former channel numbers!"));
}

/// Those of the project from which the clipboard was filled.
AlarmSettings& ClipboardActions()
{
    static AlarmSettings actions;
    return actions;
}

bool IsSameAction(const AlarmActionInfo& a, const AlarmActionInfo& b)
{
    const auto configured = [](const AlarmActionInfo& action) {
        return std::tie(action.type, action.option, action.text, action.messageOption, action.outputDuration,
                        action.smsNumbers, action.recipient1, action.recipient2, action.subject);
    };
    return configured(a) == configured(b);
}

/// Levels name actions by their places in the project's list. False when the target lacks one, which is dropped.
bool MatchActions(Channel& channel, const AlarmSettings& target)
{
    bool complete = true;
    for (AlarmLevelSettings& level : channel.settings.levels) {
        for (int& index : level.actions) {
            const AlarmActionInfo& wanted = ClipboardActions().Action(index);
            const auto isWanted = [&wanted](const AlarmActionInfo& action) { return IsSameAction(action, wanted); };
            if (index < std::ssize(target.actions) && isWanted(target.Action(index)))
                continue;
            const auto found = std::ranges::find_if(target.actions, isWanted);
            complete &= found != target.actions.end();
            index = found != target.actions.end() ? static_cast<int>(found - target.actions.begin()) : 0;
        }
    }
    return complete;
}

} // namespace

bool InsertChannels(ConfigSession& session, InsertPosition position, const NewChannels& wanted)
{
    const std::optional<int> place = FindInsertPlace(session, position);
    if (!place || wanted.count < 1)
        return false;
    std::vector<Channel> channels;
    channels.reserve(wanted.count);
    const Channel* model = session.Channels().Find(std::max(*place, 1));
    for (int index = 0; index < wanted.count; ++index) {
        channels.push_back(MakeChannelAfter(session, model, wanted.device, index == 0 ? wanted.inputName : QString()));
        model = &channels.back();
    }
    Insert(session, *place, channels);
    for (int index = 0; index < wanted.count; ++index)
        Connected<PluginHooks>().PC_ChannelAdded(*session.editProject, *place + 1, wanted.count);
    return true;
}

void DeleteChannels(ConfigSession& session)
{
    std::vector<std::uint8_t> doomed = std::exchange(session.channelMarks, {});
    doomed.resize(session.Channels().Count());
    // A running project has recorded scans in its buffers before it has a file.
    const bool recorded = session.document->HasRecordedData() || session.document->IsMeasuring();
    for (const Channel& channel : session.Channels()) {
        if (recorded && channel.IsStored() && channel.settings.uniqueId != 0)
            doomed[channel.number - 1] = 0;
    }
    const auto kept = std::ranges::count(doomed, 0);
    if (kept == std::ssize(doomed))
        return;
    if (kept == 0) {
        ShowMessage(text::GridCannotDeleteAll);
        return;
    }
    const WaitCursor waitCursor;
    RemoveMarkedChannels(*session.editProject, doomed, false);
    session.mathModified = true;
    session.channelListChanged = true;
    session.SetModified();
}

std::vector<Channel>& ChannelClipboard()
{
    static std::vector<Channel> clipboard;
    return clipboard;
}

bool CopyChannels(const ConfigSession& session)
{
    ChannelClipboard().clear();
    ClipboardActions() = session.editProject->settings.alarms;
    for (const Channel* channel : session.MarkedChannels()) {
        if (channel->IsStored() && HasFixedBlocks(session) && session.document->HasRecordedData()) {
            ShowMessage(text::GridOnlyMathCopies);
            return false;
        }
        ChannelClipboard().push_back(CopyChannel(*channel, {ChannelPart::Formula, ChannelPart::AlarmLevels}));
    }
    return true;
}

void CutChannels(ConfigSession& session)
{
    if (CopyChannels(session))
        DeleteChannels(session);
}

bool PasteChannels(ConfigSession& session, InsertPosition position)
{
    std::vector<Channel> channels = ChannelClipboard();
    if (IsBlockLayoutFixed(session) && std::ranges::any_of(channels, &Channel::IsStored)) {
        ShowMessage(text::GridOnlyMathCopies);
        return false;
    }
    const std::optional<int> place = channels.empty() ? std::nullopt : FindInsertPlace(session, position);
    if (!place)
        return false;
    bool complete = true;
    for (Channel& channel : channels)
        complete &= MatchActions(channel, session.editProject->settings.alarms);
    Insert(session, *place, channels);
    if (!complete)
        ShowMessage(QStringLiteral("Alarm actions that this project does not have were left out!"));
    return true;
}
