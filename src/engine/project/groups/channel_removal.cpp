#include "engine/project/groups/channel_removal.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/numbers/number_scanner.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_thread.h"
#include "engine/project/model/screen_items.h"
#include "engine/project/scan/scan_devices.h"

#include <algorithm>
#include <climits>

namespace {

constexpr int RemovedChannel = 0;
/// A change of the list goes through all channels that follow. More changes are made by making a new list.
constexpr int MostChangesInPlace = 20;

ChannelRenumbering ShiftFrom(int first, int delta)
{
    return [=](int number) {
        if (number < first)
            return number;
        const std::int64_t shifted = std::int64_t{number} + delta;
        return shifted < first ? RemovedChannel : static_cast<int>(std::min<std::int64_t>(shifted, INT_MAX));
    };
}

/// "U" names a user curve, and stays.
void RenumberLevelText(QString& text, const ChannelRenumbering& renumber)
{
    if (!text.startsWith(u'X', Qt::CaseInsensitive) && !text.startsWith(u'M', Qt::CaseInsensitive))
        return;
    const int number = LeadingInt(QStringView(text).mid(1));
    if (const int changed = renumber(number); changed != number)
        text = text.left(1) + QString::number(changed);
}

void ShiftLevelTextReferences(AlarmLevelSettings& level, const ChannelRenumbering& renumber)
{
    RenumberLevelText(level.valueText, renumber);
    RenumberLevelText(level.delayText, renumber);
}

void ShiftLevelChannelReferences(AlarmLevelSettings& level, const ChannelRenumbering& renumber)
{
    AlarmDelayInfo& delay = level.extendedDelay;
    if (delay.eventChannelIndex < 0 || delay.eventChannelIndex == INT_MAX)
        return;
    const int number = renumber(delay.eventChannelIndex + 1);
    delay.eventChannelIndex = std::max(number - 1, 0);
    delay.useEventControl &= number != RemovedChannel;
}

/// Returns whether an active formula has lost a reference.
bool FollowRemoval(Channel& channel, const ChannelRenumbering& renumber)
{
    for (AlarmLevelSettings& level : channel.settings.levels)
        RenumberLevelReferences(level, renumber);
    if (channel.settings.formula.isEmpty())
        return false;
    bool lost = false;
    const auto noteLosses = [&](int number) {
        const int changed = renumber(number);
        lost |= changed == RemovedChannel && number != RemovedChannel;
        return changed;
    };
    ChangeMathString(channel, RewriteChannelReferences(channel.settings.formula, noteLosses));
    return lost && channel.settings.options.Has(ChannelOption::MathOn);
}

template <class Number>
void RenumberList(std::vector<Number>& numbers, const ChannelRenumbering& renumber)
{
    for (Number& number : numbers)
        number = static_cast<Number>(renumber(static_cast<int>(number)));
    std::erase(numbers, Number{RemovedChannel});
}

void RenumberPrintouts(AutomationSettings& automation, const ChannelRenumbering& renumber)
{
    for (GraphicPrintOptions& print : automation.graphicPrints)
        RenumberList(print.channels, renumber);
    for (StatisticPrintOptions& print : automation.statisticPrints)
        RenumberList(print.channels, renumber);
    for (ScheduledStatisticPrint& print : automation.scheduledStatisticPrints)
        RenumberList(print.options.channels, renumber);
    for (auto* prints : {&automation.scheduledAlarmPrints, &automation.alarmPrints}) {
        for (ScheduledAlarmPrint& print : *prints)
            RenumberList(print.options.channels, renumber);
    }
}

/// "channel,level" pairs separated by ';'.
void RenumberImageChannels(QString& list, const ChannelRenumbering& renumber)
{
    QStringList items = list.split(u';');
    for (QString& item : items) {
        const int number = LeadingInt(item);
        const qsizetype comma = item.indexOf(u',');
        if (const int changed = renumber(number); changed != number)
            item = QString::number(changed) + (comma < 0 ? QString() : item.mid(comma));
    }
    list = items.join(u';');
}

/// A trigger on a removed channel stays in its list, as channel 0, and never fires.
void RenumberSettings(ProjectSettings& settings, const ChannelRenumbering& renumber)
{
    for (TriggerInfo& trigger : settings.triggers)
        trigger.channelNumber = renumber(trigger.channelNumber);
    // Reference 0 would turn the value into a percentage of the window.
    std::erase_if(settings.tripLines, [&](const TripLineInfo& line) {
        return line.reference != 0 && renumber(line.reference) == RemovedChannel;
    });
    for (TripLineInfo& line : settings.tripLines)
        line.reference = renumber(line.reference);
    for (UserCurveInfo& curve : settings.userCurves)
        curve.scalingChannel = std::max(renumber(curve.scalingChannel), 1);
    for (IdentifierInfo& alias : settings.aliases)
        alias.replacement = RewriteChannelReferences(alias.replacement, renumber);
    RenumberImageChannels(settings.reduction.imageChannels, renumber);
    RenumberPrintouts(settings.automation, renumber);
}

/// By old number. The entry 0 is unused.
std::vector<int> NewNumbers(int channelCount, const std::vector<std::uint8_t>& marks)
{
    std::vector<int> numbers(channelCount + 1, RemovedChannel);
    for (int position = 0, kept = 0; position < channelCount; ++position) {
        if (position >= std::ssize(marks) || marks[position] == 0)
            numbers[position + 1] = ++kept;
    }
    return numbers;
}

/// Gives the project the channels that `make` adds to an empty list. The windows show the former ones meanwhile.
void ReplaceChannels(CProject& project, const PromptText& caption, Flags<BusyFlag> flags,
                     const std::function<void(ChannelList& made, const WorkReport& report)>& make)
{
    ChannelList made;
    DoLongWork(caption, flags, [&](const WorkReport& report) { make(made, report); });
    project.layout.order.clear();
    project.channels = std::move(made);
}

} // namespace

std::vector<int> RemoveMarkedChannels(CProject& project, const std::vector<std::uint8_t>& marks, bool recomputeLayout,
                                      Flags<BusyFlag> flags)
{
    AssertProjectThread(project);
    const int oldCount = project.channels.Count();
    const std::vector<int> newNumbers = NewNumbers(oldCount, marks);
    const auto removed = static_cast<int>(std::count(newNumbers.begin() + 1, newNumbers.end(), RemovedChannel));
    const ChannelRenumbering renumber = [&](int number) {
        return number >= 1 && number <= oldCount ? newNumbers[number] : number;
    };
    std::vector<int> broken;
    const auto follow = [&](Channel& channel) {
        if (FollowRemoval(channel, renumber))
            broken.push_back(channel.number);
    };
    if (removed > MostChangesInPlace) {
        ReplaceChannels(project, "Deleting channels...", flags, [&](ChannelList& kept, const WorkReport& report) {
            for (const Channel& channel : std::as_const(project).channels) {
                report(static_cast<double>(channel.number) / oldCount);
                if (newNumbers[channel.number] != RemovedChannel)
                    follow(kept.Append(channel));
            }
        });
    } else if (removed > 0) {
        for (int number = oldCount; number >= 1; --number) {
            if (newNumbers[number] == RemovedChannel)
                RemoveChannelByNumber(project, number);
        }
        std::ranges::for_each(project.channels, follow);
    }
    if (recomputeLayout)
        LayoutScanBlock(project);
    if (removed == 0)
        return {};

    // They may name channels that the project does not have yet.
    ShiftScreenItemChannels(project.settings.screens,
                            [&](int number) { return number > oldCount ? number - removed : renumber(number); });
    ShiftGroupMembers(project, oldCount, renumber);
    RenumberSettings(project.settings, renumber);
    Connected<ResourceAnalyses>().RenumberAnalysisChannels(project, renumber);
    return broken;
}

bool InsertProjectChannels(CProject& project, int position, int count, const std::function<Channel(int index)>& make,
                           Flags<BusyFlag> flags)
{
    AssertProjectThread(project);
    const int oldCount = project.channels.Count();
    const int newCount = oldCount + count;
    const bool appended = position == oldCount;
    const ChannelRenumbering renumber = ShiftFrom(position + 1, count);
    bool succeeded = true;
    const auto follow = [&](Channel& channel) {
        for (AlarmLevelSettings& level : channel.settings.levels)
            RenumberLevelReferences(level, renumber);
        succeeded &= ShiftFormulaChannelNumbers(channel, position + 1, count);
    };
    if (count > (appended ? ManyChannels : MostChangesInPlace)) {
        ReplaceChannels(project, "Inserting channels...", flags, [&](ChannelList& channels, const WorkReport& report) {
            for (int place = 0; place < newCount; ++place) {
                report(static_cast<double>(place) / newCount);
                const bool isNew = place >= position && place < position + count;
                Channel& channel = channels.Append(isNew ? make(place - position)
                                                         : project.channels[place < position ? place : place - count]);
                if (!appended)
                    follow(channel);
            }
        });
    } else {
        for (int index = 0; index < count; ++index)
            project.channels.Insert(position + index, make(index));
        if (!appended)
            std::ranges::for_each(project.channels, follow);
    }
    ShiftGroupMembers(project, oldCount, renumber);
    if (!appended) {
        RenumberSettings(project.settings, renumber);
        ShiftScreenItemChannels(project.settings.screens, renumber);
        Connected<ResourceAnalyses>().RenumberAnalysisChannels(project, renumber);
    }
    return succeeded;
}

void RemoveChannelByNumber(CProject& project, int number)
{
    AssertProjectThread(project);
    if (!project.channels.Find(number))
        return;
    project.layout.order.clear();
    project.channels.Remove(number - 1);
}

void ShiftGroupMembers(CProject& project, int oldCount, const ChannelRenumbering& renumber)
{
    if (project.settings.groups)
        RemapGroupChannels(*project.settings.groups, oldCount, project.channels.Count(), renumber);
}

void RenumberLevelReferences(AlarmLevelSettings& level, const ChannelRenumbering& renumber)
{
    ShiftLevelTextReferences(level, renumber);
    ShiftLevelChannelReferences(level, renumber);
}

void RenumberReferences(ChannelSettings& settings, const ChannelRenumbering& renumber)
{
    for (AlarmLevelSettings& level : settings.levels)
        RenumberLevelReferences(level, renumber);
    settings.formula = RewriteChannelReferences(settings.formula, renumber);
}

void RenumberChannels(ProjectSettings& settings, const ChannelRenumbering& renumber)
{
    RenumberSettings(settings, renumber);
}

void RemoveUserCurveReferences(CProject& project, int number)
{
    const ChannelRenumbering renumber = ShiftFrom(number, -1);
    for (IdentifierInfo& alias : project.settings.aliases)
        alias.replacement = RewriteCurveReferences(alias.replacement, renumber);
    for (Channel& channel : project.channels) {
        if (!channel.settings.formula.isEmpty())
            ChangeMathString(channel, RewriteCurveReferences(channel.settings.formula, renumber));
        for (AlarmLevelSettings& level : channel.settings.levels) {
            level.valueText = RewriteCurveReferences(level.valueText, renumber);
            level.delayText = RewriteCurveReferences(level.delayText, renumber);
        }
    }
}
