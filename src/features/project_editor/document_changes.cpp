#include "features/project_editor/document_changes.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/change/take_over.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/runtime/runtime_support.h"

#include <algorithm>
#include <ranges>
#include <tuple>

namespace {

template <class T, class... Types>
concept OneOf = (std::same_as<std::remove_const_t<T>, Types> || ...);

// The members of the records that are followed member by member. Until a new one is named here, this does not compile.

auto MembersOf(OneOf<ProjectSettings> auto& settings)
{
    auto& [guid, serverGuid, fileVersion, origin, storedOrigin, customMode, password, remoteFileName, changeComment,
           displayType, fileFlags, owners, description, importInfo, interval, secondsSampleRate, timeSync, autoStart,
           autoStop, autoStopDuration, autoStopScans, external, triggerDevice, triggers, pretriggerInterval,
           zeroMeasurement, format, reduction, autoFile, longTermBuffer, secondCopy, home, measurementStarts,
           electronicRecords, batchRestore, cloudConnection, sqlConnection, sqlTableName, functionFile, polynomialFile,
           aliases, userCurves, alarms, dynamicAlarmFiles, automation, analyses, reports, groups, groupManager,
           referenceFile, tripLines, userColors, defaultPrintLayouts, onlineLayout, offlineLayout, presetTimes, columns,
           userColumns, tagManagement, screens] = settings;
    return std::tie(guid, serverGuid, fileVersion, origin, storedOrigin, customMode, password, remoteFileName,
                    changeComment, displayType, fileFlags, owners, description, importInfo, interval, secondsSampleRate,
                    timeSync, autoStart, autoStop, autoStopDuration, autoStopScans, external, triggerDevice, triggers,
                    pretriggerInterval, zeroMeasurement, format, reduction, autoFile, longTermBuffer, secondCopy, home,
                    measurementStarts, electronicRecords, batchRestore, cloudConnection, sqlConnection, sqlTableName,
                    functionFile, polynomialFile, aliases, userCurves, alarms, dynamicAlarmFiles, automation, analyses,
                    reports, groups, groupManager, referenceFile, tripLines, userColors, defaultPrintLayouts,
                    onlineLayout, offlineLayout, presetTimes, columns, userColumns, tagManagement, screens);
}

auto MembersOf(OneOf<ProjectDescription> auto& description)
{
    auto& [enterprise, group, operatorName, comments, commentTitles, additionalInfo] = description;
    return std::tie(enterprise, group, operatorName, comments, commentTitles, additionalInfo);
}

auto MembersOf(OneOf<ElectronicRecords> auto& records)
{
    auto& [enabled, signingLevels, deleteAutoFile, destinationFolder, database, databaseFolder, levels] = records;
    return std::tie(enabled, signingLevels, deleteAutoFile, destinationFolder, database, databaseFolder, levels);
}

auto MembersOf(OneOf<UserCurveInfo> auto& curve)
{
    auto& [name, repeat, interpolation, showInTrend, hideWithChannel, scalingChannel, color, displayColor,
           timeReference, tables] = curve;
    return std::tie(name, repeat, interpolation, showInTrend, hideWithChannel, scalingChannel, color, displayColor,
                    timeReference, tables);
}

auto MembersOf(OneOf<TripLineInfo> auto& line)
{
    auto& [active, reference, value, color, splitScreen, displayColor] = line;
    return std::tie(active, reference, value, color, splitScreen, displayColor);
}

auto MembersOf(OneOf<TriggerInfo> auto& trigger)
{
    auto& [comparison, channelNumber, threshold, kind, fired] = trigger;
    return std::tie(comparison, channelNumber, threshold, kind, fired);
}

auto MembersOf(OneOf<DataFormat> auto& format)
{
    auto& [indexType, indexMode, saveMode, blockCrc] = format;
    return std::tie(indexType, indexMode, saveMode, blockCrc);
}

auto MembersOf(OneOf<GroupManagerSettings, TagManagement, ReferenceFile> auto& settings)
{
    auto& [first, second, third] = settings;
    return std::tie(first, second, third);
}

auto MembersOf(OneOf<TriggerDevice, MeasurementStarts> auto& settings)
{
    auto& [first, second] = settings;
    return std::tie(first, second);
}

template <class T>
concept Record = requires(T& record)
{
    MembersOf(record);
};

/// No configuration changes them.
template <class T>
concept OnlyOfDocument = OneOf<T, ImportInfo, HomeProject, BatchRestoreInfo>;

/// What only a configuration changes, and what has a function of its own.
template <class T>
concept Apart =
    OneOf<T, AutomationSettings, AlarmSettings, std::vector<DAFInfo>, ZeroMeasurementSettings,
          std::vector<ResourceAnalysisInfo>, std::vector<RAReportInfo>, std::optional<ChannelGroup>, ScreenDesign>;

/// Takes what has changed in the document, unless the configuration has changed it, too.
class Follower {
public:
    template <class T>
    static void Follow(T& edited, const T& before, const T& now)
    {
        if constexpr (OnlyOfDocument<T>)
            edited = now;
        else if constexpr (!Apart<T>)
            if (now != before && edited == before)
                edited = now;
    }

    template <Record T>
    static void Follow(T& edited, const T& before, const T& now)
    {
        [&]<std::size_t... I>(std::index_sequence<I...>, auto own, const auto& former, const auto& present)
        {
            (Follow(std::get<I>(own), std::get<I>(former), std::get<I>(present)), ...);
        }
        (MemberIndexes<T>(), MembersOf(edited), MembersOf(before), MembersOf(now));
    }

    template <class T, std::size_t N>
    static void Follow(std::array<T, N>& edited, const std::array<T, N>& before, const std::array<T, N>& now)
    {
        FollowEntries(edited, before, now);
    }

    template <Record T>
    static void Follow(std::vector<T>& edited, const std::vector<T>& before, const std::vector<T>& now)
    {
        FollowList(edited, before, now);
    }

    static void Follow(QStringList& edited, const QStringList& before, const QStringList& now)
    {
        FollowList(edited, before, now);
    }

    static void Follow(ScanInterval& edited, const ScanInterval& before, const ScanInterval& now)
    {
        const auto areEqual = [](const ScanInterval& a, const ScanInterval& b) {
            return a.value == b.value && a.unit == b.unit;
        };
        if (areEqual(edited, before) && !areEqual(now, before))
            edited = now;
    }

    template <class Enum>
    static void Follow(Flags<Enum>& edited, const Flags<Enum>& before, const Flags<Enum>& now)
    {
        const auto changed =
            static_cast<typename Flags<Enum>::Word>((now.Raw() ^ before.Raw()) & ~(edited.Raw() ^ before.Raw()));
        edited.Toggle(Flags<Enum>::FromRaw(changed));
    }

private:
    /// While all three have the same number of entries, these are taken to be the same ones.
    static void FollowList(auto& edited, const auto& before, const auto& now)
    {
        if (edited.size() == before.size() && now.size() == before.size())
            FollowEntries(edited, before, now);
        else if (edited == before)
            edited = now;
    }

    template <class T>
    static constexpr auto MemberIndexes()
    {
        return std::make_index_sequence<std::tuple_size_v<decltype(MembersOf(std::declval<T&>()))>>();
    }

    static void FollowEntries(auto& edited, const auto& before, const auto& now)
    {
        auto own = edited.begin();
        auto present = now.begin();
        for (const auto& former : before)
            Follow(*own++, former, *present++);
    }
};

/// A configuration only chooses among the bands, and the choice stays when others are made or deleted.
void FollowAlarmSettings(ProjectSettings& edited, const ProjectSettings& before, const ProjectSettings& now)
{
    AlarmSettings& alarms = edited.alarms;
    Follower::Follow(alarms.defaultAlarmComments, before.alarms.defaultAlarmComments, now.alarms.defaultAlarmComments);
    Follower::Follow(alarms.userAlarmLevelsText, before.alarms.userAlarmLevelsText, now.alarms.userAlarmLevelsText);

    const auto nameOfChosen = [](const ProjectSettings& settings) {
        const auto index = static_cast<std::size_t>(settings.alarms.dynamicAlarmFileIndex);
        return index < settings.dynamicAlarmFiles.size() ? settings.dynamicAlarmFiles[index].name : QString();
    };
    const QString chosen = nameOfChosen(edited);
    const bool switchesOn = alarms.useDynamicAlarmFile && !before.alarms.useDynamicAlarmFile;
    const bool isChoice = switchesOn || chosen != nameOfChosen(before);
    const auto found = std::ranges::find(now.dynamicAlarmFiles, chosen, &DAFInfo::name);
    const bool isGone = found == now.dynamicAlarmFiles.end();

    edited.dynamicAlarmFiles = now.dynamicAlarmFiles;
    Follower::Follow(alarms.useDynamicAlarmFile, before.alarms.useDynamicAlarmFile, now.alarms.useDynamicAlarmFile);
    // No other band is switched on in its place.
    if (isChoice && isGone)
        alarms.useDynamicAlarmFile = now.alarms.useDynamicAlarmFile;
    alarms.dynamicAlarmFileIndex = isChoice && !isGone ? static_cast<int>(found - now.dynamicAlarmFiles.begin())
                                                       : now.alarms.dynamicAlarmFileIndex;
    if (now.dynamicAlarmFiles.empty())
        alarms.useDynamicAlarmFile = false;
}

/// The names are all that a project file has of the records. Several may have the same, and new ones come last.
void FollowZeroMeasurement(ZeroMeasurementSettings& target, const ZeroMeasurementSettings& before,
                           const ZeroMeasurementSettings& now)
{
    const ZeroMeasurementSettings edited = std::exchange(target, now);
    int chosen = edited.selected;
    if (chosen == before.selected)
        return;
    if (chosen >= 0 && chosen < std::ssize(edited.records)) {
        const QString& name = edited.records[chosen].name;
        if (chosen >= std::ssize(now.records) || now.records[chosen].name != name)
            chosen = static_cast<int>(std::ranges::find(now.records, name, &ZMInfo::name) - now.records.begin());
    }
    if (chosen < std::ssize(now.records))
        target.selected = chosen;
}

/// Of all analyses and reports, with their names.
std::vector<std::pair<QString, SignedChannels>> AnalysedChannels(const ProjectSettings& settings)
{
    std::vector<std::pair<QString, SignedChannels>> channels;
    for (const ResourceAnalysisInfo& analysis : settings.analyses)
        channels.emplace_back(analysis.name, analysis.channels);
    for (const RAReportInfo& report : settings.reports) {
        for (const RAReportItemInfo& item : report.items)
            channels.emplace_back(report.name, item.channels);
    }
    return channels;
}

/// Only other windows change them. Where these have not, those of the configuration have followed its channels, of
/// which several may share an id.
void FollowAnalyses(CProject& edited, const CProject& document, const ProjectSettings& before)
{
    {
        const std::scoped_lock lock(document.history.lock);
        if (AnalysedChannels(document.settings) == AnalysedChannels(before))
            return;
        edited.settings.analyses = document.settings.analyses;
        edited.settings.reports = document.settings.reports;
    }
    if (const auto renumbering = FollowChannels(ChannelIds(document), edited))
        Connected<ResourceAnalyses>().RenumberAnalysisChannels(edited, *renumbering);
}

bool AreEqual(const ChannelGroup& a, const ChannelGroup& b)
{
    return a.name == b.name && a.members == b.members && std::ranges::equal(a.children, b.children, AreEqual);
}

/// Those of the project, unless the configuration has groups of its own.
void FollowGroups(CProject& edited, const CProject& project, const std::optional<ChannelGroup>& before,
                  const std::optional<ChannelRenumbering>& renumbering)
{
    const auto areEqual = [](const std::optional<ChannelGroup>& a, const std::optional<ChannelGroup>& b) {
        return a && b ? AreEqual(*a, *b) : a.has_value() == b.has_value();
    };
    const auto give = [&](const std::optional<ChannelGroup>& groups) {
        edited.settings.groups = groups;
        if (renumbering)
            ShiftGroupMembers(edited, project.channels.Count(), *renumbering);
    };
    const std::optional<ChannelGroup>& now = project.settings.groups;
    if (!now || areEqual(before, now) || edited.edit.changeMarks.Has(ChangeMark::GroupManager))
        return;
    const std::optional<ChannelGroup> own = edited.settings.groups;
    give(before);
    if (areEqual(edited.settings.groups, own))
        give(now);
    else
        edited.settings.groups = own;
}

void FollowPrintedChannels(AutomationSettings& edited, const AutomationSettings& before, const AutomationSettings& now)
{
    const auto follow = [&](auto prints, auto channelsOf) {
        for (std::size_t place = 0; place < (edited.*prints).size(); ++place)
            Follower::Follow(*channelsOf((edited.*prints)[place]), *channelsOf((before.*prints)[place]),
                             *channelsOf((now.*prints)[place]));
    };
    const auto own = [](auto& print) { return &print.channels; };
    const auto ofOptions = [](auto& print) { return &print.options.channels; };
    follow(&AutomationSettings::graphicPrints, own);
    follow(&AutomationSettings::statisticPrints, own);
    follow(&AutomationSettings::scheduledStatisticPrints, ofOptions);
    follow(&AutomationSettings::scheduledAlarmPrints, ofOptions);
    follow(&AutomationSettings::alarmPrints, ofOptions);
}

/// With other channel numbers, what names channels would seem to be edited.
void FollowSettings(ProjectSettings& edited, const ProjectSettings& before, const ProjectSettings& now,
                    const std::optional<ChannelRenumbering>& renumbering)
{
    if (renumbering) {
        ProjectSettings formerRenumbered = before;
        ProjectSettings renumbered = now;
        RenumberChannels(formerRenumbered, *renumbering);
        RenumberChannels(renumbered, *renumbering);
        return FollowSettings(edited, formerRenumbered, renumbered, std::nullopt);
    }
    Follower::Follow(edited, before, now);
    FollowPrintedChannels(edited.automation, before.automation, now.automation);
    FollowAlarmSettings(edited, before, now);
    FollowZeroMeasurement(edited.zeroMeasurement, before.zeroMeasurement, now.zeroMeasurement);
}

/// Returns whether the channel has another formula now.
bool FollowChannel(Channel& edited, int place, const ChannelSettings& now, const CProject& configuration,
                   ChannelPrints& before, const ChannelNumbering* numbering)
{
    const auto math = [&] {
        return std::pair(edited.settings.formula, edited.settings.options.Has(ChannelOption::MathOn));
    };
    const auto formerMath = math();
    before.Follow(place, edited.settings, now, numbering);
    for (int level = 0; level < AlarmLevelCount; ++level)
        UpdateLevelActionFlags(edited, configuration, level);
    return math() != formerMath;
}

/// Scripts add channels at the end. Returns whether there are any.
bool AppendNewChannels(CProject& configuration, const CProject& project, ChannelPrints& known)
{
    const int oldCount = configuration.channels.Count();
    for (int place = known.Count(); place < project.channels.Count(); ++place) {
        Channel added;
        added.settings = project.channels[place].settings;
        known.Append(added.settings);
        configuration.channels.Append(std::move(added));
    }
    if (configuration.channels.Count() == oldCount)
        return false;
    if (const auto renumbering = FollowChannels(ChannelIds(project), configuration)) {
        for (int place = oldCount; place < configuration.channels.Count(); ++place)
            RenumberReferences(configuration.channels[place].settings, *renumbering);
    }
    ShiftGroupMembers(configuration, oldCount, [](int number) { return number; });
    return true;
}

/// Thousands of channels are compared while the windows stay painted.
std::vector<int> ChangedPlaces(CProject& project, const ChannelPrints& before)
{
    constexpr int ChannelsPerLock = 2000;
    std::vector<int> changed;
    const auto compare = [&] {
        for (int place = 0; place < before.Count();) {
            const ConfigurationLock lock(project);
            for (const int end = std::min(place + ChannelsPerLock, before.Count()); place < end; ++place) {
                if (!before.Fit(place, project.channels[place].settings))
                    changed.push_back(place);
            }
        }
    };
    if (before.Count() < ManyChannels)
        compare();
    else
        DoLongWork("Saving project...", BusyFlag::NoCancel, [&](const WorkReport&) { compare(); });
    return changed;
}

ConfigurationChanges FollowEachChannel(CProject& configuration, CProject& project, ChannelPrints& before)
{
    const std::vector<int> ids = ChannelIds(project);
    // Only another configuration changes their order.
    if (!std::ranges::equal(before.UniqueIds(), ids | std::views::take(before.Count())))
        return {};
    std::optional<ChannelNumbering> numbering;
    if (const auto toCopy = FollowChannels(ids, configuration))
        numbering = {*toCopy, FollowChannels(ChannelIds(configuration), project).value()};
    ConfigurationChanges changes;
    int followed = 0;
    for (const int place : ChangedPlaces(project, before)) {
        if (++followed % ManyChannels == 0) {
            const OnlyPainting onlyPainting;
            Connected<Prompts>().PaintWindows(false);
        }
        const Channel& channel = project.channels[place];
        const int number = numbering ? numbering->toCopy(channel.number) : channel.number;
        if (Channel* edited = configuration.channels.Find(number))
            changes.math |= FollowChannel(*edited, place, channel.settings, configuration, before,
                                          numbering ? &*numbering : nullptr);
    }
    changes.channelList = AppendNewChannels(configuration, project, before);
    changes.math |= changes.channelList;
    return changes;
}

bool AreEqual(const ProjectVariableInfo& a, const ProjectVariableInfo& b)
{
    return a.name.compare(b.name, Qt::CaseInsensitive) == 0 && a.flags == b.flags && a.value == b.value;
}

/// Saving takes over what the configuration has set, and not what it had from the start.
void FollowVariables(CProject& configuration, const std::vector<ProjectVariableInfo>& before)
{
    const std::scoped_lock lock(configuration.variables.lock);
    for (ProjectVariableInfo& variable : configuration.variables.list) {
        if (std::ranges::any_of(before, [&](const auto& former) { return AreEqual(former, variable); }))
            variable.flags.Clear(VariableFlag::TakenOver);
    }
}

} // namespace

ConfigurationState NoteConfiguration(const CProject& project)
{
    ConfigurationState state{.settings = project.settings, .channels = std::make_shared<ChannelPrints>()};
    state.channels->Reserve(project.channels.Count());
    for (const Channel& channel : project.channels)
        state.channels->Append(channel.settings);
    const std::scoped_lock lock(project.variables.lock);
    state.variables = project.variables.list;
    return state;
}

ConfigurationChanges FollowProject(CProject& configuration, CProject& project, ConfigurationState& before)
{
    const ConfigurationChanges changes = FollowEachChannel(configuration, project, *before.channels);
    const auto renumbering = FollowChannels(ChannelIds(project), configuration);
    FollowSettings(configuration.settings, before.settings, project.settings, renumbering);
    configuration.settings.screens = ScreensOnChannelsOf(configuration, project);
    FollowAnalyses(configuration, project, before.settings);
    FollowGroups(configuration, project, before.settings.groups, renumbering);
    FollowVariables(configuration, before.variables);
    before.settings = project.settings;
    return changes;
}
