#include "engine/project/groups/channel_removal.h"

#include "common/connector.h"
#include "common/numbers/number_scanner.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_thread.h"
#include "engine/project/model/screen_items.h"
#include "engine/project/scan/scan_devices.h"

#include <algorithm>
#include <climits>

namespace {

constexpr int RemovedChannel = 0;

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

void RenumberLevelTexts(CProject& project, const ChannelRenumbering& renumber)
{
    for (Channel& channel : project.channels) {
        for (AlarmLevelSettings& level : channel.settings.levels) {
            RenumberLevelText(level.valueText, renumber);
            RenumberLevelText(level.delayText, renumber);
        }
    }
}

void RenumberEventChannel(AlarmDelayInfo& delay, const ChannelRenumbering& renumber)
{
    if (delay.eventChannelIndex < 0 || delay.eventChannelIndex == INT_MAX)
        return;
    const int number = renumber(delay.eventChannelIndex + 1);
    delay.eventChannelIndex = std::max(number - 1, 0);
    delay.useEventControl &= number != RemovedChannel;
}

void RenumberEventChannels(CProject& project, const ChannelRenumbering& renumber)
{
    for (Channel& channel : project.channels) {
        for (AlarmLevelSettings& level : channel.settings.levels)
            RenumberEventChannel(level.extendedDelay, renumber);
    }
}

void RenumberGroup(ChannelGroup& group, int oldCount, int newCount, const ChannelRenumbering& renumber)
{
    if (!group.members.empty()) {
        const std::vector<int> numbers = BitsToIntList(group.members, oldCount, 1);
        group.members = AllocBitBuffer(newCount);
        for (const int number : numbers) {
            if (const int changed = renumber(number); changed != RemovedChannel)
                SetBit(group.members, changed - 1);
        }
    }
    for (ChannelGroup& child : group.children)
        RenumberGroup(child, oldCount, newCount, renumber);
}

/// Returns the numbers of the channels whose formula has lost a reference.
std::vector<int> RenumberFormulas(CProject& project, const ChannelRenumbering& renumber)
{
    std::vector<int> broken;
    for (Channel& channel : project.channels) {
        if (channel.settings.formula.isEmpty())
            continue;
        bool lost = false;
        const auto noteLosses = [&](int number) {
            const int changed = renumber(number);
            lost |= changed == RemovedChannel && number != RemovedChannel;
            return changed;
        };
        ChangeMathString(channel, RewriteChannelReferences(channel.settings.formula, noteLosses));
        if (lost && channel.settings.options.Has(ChannelOption::MathOn))
            broken.push_back(channel.number);
    }
    return broken;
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

} // namespace

std::vector<int> RemoveMarkedChannels(CProject& project, const std::vector<std::uint8_t>& marks, bool recomputeLayout)
{
    const int oldCount = project.channels.Count();
    const std::vector<int> newNumbers = NewNumbers(oldCount, marks);
    for (int number = oldCount; number >= 1; --number) {
        if (newNumbers[number] == RemovedChannel) {
            RemoveChannelByNumber(project, number);
            ShiftScreenItemChannels(project.settings.screens, number, -1);
        }
    }
    if (recomputeLayout)
        LayoutScanBlock(project);
    if (project.channels.Count() == oldCount)
        return {};

    const ChannelRenumbering renumber = [&](int number) {
        return number >= 1 && number <= oldCount ? newNumbers[number] : number;
    };
    RenumberGroups(project, oldCount, renumber);
    RenumberLevelTexts(project, renumber);
    RenumberEventChannels(project, renumber);
    RenumberSettings(project.settings, renumber);
    Connected<ResourceAnalyses>().RenumberAnalysisChannels(project, renumber);
    return RenumberFormulas(project, renumber);
}

void RenumberGroups(CProject& project, int oldCount, const ChannelRenumbering& renumber)
{
    if (project.settings.groups)
        RenumberGroup(*project.settings.groups, oldCount, project.channels.Count(), renumber);
}

void RenumberLevelReferences(AlarmLevelSettings& level, const ChannelRenumbering& renumber)
{
    RenumberLevelText(level.valueText, renumber);
    RenumberLevelText(level.delayText, renumber);
    RenumberEventChannel(level.extendedDelay, renumber);
}

void RemoveChannelByNumber(CProject& project, int number)
{
    AssertProjectThread(project);
    if (!project.channels.Find(number))
        return;
    project.layout.order.clear();
    project.channels.Remove(number - 1);
}

void ShiftLevelTextReferences(CProject& project, int number, int delta)
{
    RenumberLevelTexts(project, ShiftFrom(number, delta));
}

void ShiftLevelChannelReferences(CProject& project, int position, int delta)
{
    RenumberEventChannels(project, ShiftFrom(position + 1, delta));
}

void ShiftGroupMembers(CProject& project, int position, int delta)
{
    if (project.settings.groups)
        RemapGroupChannels(*project.settings.groups, project.channels.Count(), position, delta);
}

void ShiftChannelReferences(CProject& project, int number, int delta)
{
    AssertProjectThread(project);
    ShiftLevelTextReferences(project, number, delta);
    ShiftLevelChannelReferences(project, number - 1, delta);
    ShiftGroupMembers(project, number - 1, delta);
    RenumberSettings(project.settings, ShiftFrom(number, delta));
    ShiftScreenItemChannels(project.settings.screens, number, delta);
    Connected<ResourceAnalyses>().RenumberAnalysisChannels(project, ShiftFrom(number, delta));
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
