#include "engine/project/change/channel_prints.h"

#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/project.h"

#include <QHashFunctions>

#include <algorithm>
#include <bit>
#include <map>
#include <tuple>

namespace {

template <class T, class... Types>
concept OneOf = (std::same_as<std::remove_const_t<T>, Types> || ...);

// The settings, each of which is followed by itself. Until a new one is named here, this does not compile.

auto SettingsOf(OneOf<ChannelSettings> auto& channel)
{
    auto& [deviceType, zeroCorrection, dataMode, specifier, color, displayHigh, displayLow, decimals, automaticDecimals,
           options, marker, display, divisor, savingType, savingValue, uniqueId, type, integratorMaximum, lineWidth,
           numberFormat, inputName, unit, tag, comment, formula, levels, outputs, alarmAnalogOutputs, userColumns,
           sqlColumnName, deviceSerial] = channel;
    return std::tie(deviceType, zeroCorrection, dataMode, specifier, color, displayHigh, displayLow, decimals,
                    automaticDecimals, options, marker, display, divisor, savingType, savingValue, uniqueId, type,
                    integratorMaximum, lineWidth, numberFormat, inputName, unit, tag, comment, formula, levels, outputs,
                    alarmAnalogOutputs, userColumns, sqlColumnName, deviceSerial);
}

auto SettingsOf(OneOf<AlarmLevelSettings> auto& level)
{
    auto& [enabled, type, valueText, delayText, hysteresis, priority, colour, actions, flags, ackOutputName,
           ackOutputDuration, infolinkPath, ackDelayText, alarmGroups, extendedDelay] = level;
    return std::tie(enabled, type, valueText, delayText, hysteresis, priority, colour, actions, flags, ackOutputName,
                    ackOutputDuration, infolinkPath, ackDelayText, alarmGroups, extendedDelay);
}

template <class T>
concept Record = requires(T& record)
{
    SettingsOf(record);
};

template <class T>
concept RecordList = !OneOf<T, QString, std::array<int, ActionsPerLevel>> && requires(T & list)
{
    list.begin();
};

/// Calls `visit` with each setting of the one and the same setting of the other.
template <class Visit, class T, class Other>
void ForEachSetting(Visit& visit, T& setting, Other& other)
{
    if constexpr (Record<T>) {
        std::apply(
            [&](auto&... own) {
                std::apply([&](auto&... others) { (ForEachSetting(visit, own, others), ...); }, SettingsOf(other));
            },
            SettingsOf(setting));
    } else if constexpr (RecordList<T>) {
        for (std::size_t index = 0; index < setting.size(); ++index)
            ForEachSetting(visit, setting[index], other[index]);
    } else {
        visit(setting, other);
    }
}

std::uint32_t PrintOf(const QString& text)
{
    return static_cast<std::uint32_t>(qHash(text));
}

std::uint32_t PrintOf(float value)
{
    return std::bit_cast<std::uint32_t>(value);
}

std::uint32_t PrintOf(double value)
{
    return static_cast<std::uint32_t>(qHash(value));
}

/// A number, a switch or a choice.
template <class T>
std::uint32_t PrintOf(const T& value) requires std::is_scalar_v<T> || std::is_same_v<T, AlarmSwitch>
{
    return static_cast<std::uint32_t>(value);
}

/// The bits themselves, as each is a setting.
template <class Enum>
std::uint32_t PrintOf(const Flags<Enum>& flags)
{
    return flags.Raw();
}

std::uint32_t PrintOf(const AlarmLevelFlags& flags)
{
    return flags.Raw();
}

/// Of several fields that make up one setting.
std::uint32_t PrintOfAll(const auto&... fields)
{
    constexpr std::uint32_t Spread = 0x9E3779B1;
    std::uint32_t print = 0;
    ((print = std::rotl((print ^ PrintOf(fields)) * Spread, 15)), ...);
    return print;
}

std::uint32_t PrintOf(const std::array<int, ActionsPerLevel>& actions)
{
    return std::apply([](const auto&... action) { return PrintOfAll(action...); }, actions);
}

std::uint32_t PrintOf(const ChannelOutput& output)
{
    const auto& [name, scaling, inputLow, inputHigh, outputLow, outputHigh, useDeadBand, deadBand] = output;
    return PrintOfAll(name, scaling, inputLow, inputHigh, outputLow, outputHigh, useDeadBand, deadBand);
}

std::uint32_t PrintOf(const AlarmAnalogOutput& output)
{
    const auto& [enabled, name] = output;
    return PrintOfAll(enabled, name);
}

std::uint32_t PrintOf(const UserColumnValue& value)
{
    const auto& [number, text] = value;
    return PrintOfAll(number, text);
}

/// A channel that is not in use may be renumbered or gone.
std::uint32_t PrintOf(const AlarmDelayInfo& delay)
{
    const auto& [useEventControl, seconds, eventKind, channelIndex, retrigger, action, invertInput] = delay;
    return PrintOfAll(useEventControl, seconds, eventKind, useEventControl ? channelIndex : 0, retrigger, action,
                      invertInput);
}

template <class T>
consteval std::size_t SettingCount()
{
    if constexpr (Record<T>)
        return []<class... Settings>(std::type_identity<std::tuple<Settings&...>>) {
            return (SettingCount<std::remove_const_t<Settings>>() + ...);
        }(std::type_identity<decltype(SettingsOf(std::declval<T&>()))>());
    else if constexpr (RecordList<T>)
        return std::tuple_size_v<T> * SettingCount<typename T::value_type>();
    else
        return 1;
}

using SettingPrintList = std::array<std::uint32_t, SettingCount<ChannelSettings>()>;

SettingPrintList PrintsOf(const ChannelSettings& channel)
{
    SettingPrintList prints;
    auto print = prints.begin();
    const auto add = [&](const auto& setting, const auto&) { *print++ = PrintOf(setting); };
    ForEachSetting(add, channel, channel);
    return prints;
}

ChannelSettings Renumbered(ChannelSettings settings, const ChannelRenumbering& renumber)
{
    RenumberReferences(settings, renumber);
    return settings;
}

/// The setting that was noted, what the copy has of it, and what the project has.
struct SettingPrints {
    std::uint32_t before;
    std::uint32_t own;
    std::uint32_t now;
};

template <class T>
void FollowSetting(T& edited, const T& now, SettingPrints prints)
{
    if (prints.own == prints.before && prints.now != prints.before)
        edited = now;
}

template <class Enum>
void FollowSetting(Flags<Enum>& edited, const Flags<Enum>&, SettingPrints bits)
{
    edited.Toggle(Flags<Enum>::FromRaw((bits.now ^ bits.before) & ~(bits.own ^ bits.before)));
}

void FollowSetting(AlarmLevelFlags& edited, const AlarmLevelFlags& now, SettingPrints bits)
{
    AlarmLevelFlags::Value flags = edited.Load();
    FollowSetting(flags, now.Load(), bits);
    edited.Store(flags);
}

using CopiesWithPrints = std::map<std::weak_ptr<CProject>, std::weak_ptr<ChannelPrints>, std::owner_less<>>;

CopiesWithPrints& PrintsOfCopies()
{
    static CopiesWithPrints copies;
    return copies;
}

} // namespace

void ChannelPrints::Reserve(int count)
{
    m_ids.reserve(count);
    m_differences.reserve(count);
}

void ChannelPrints::Append(const ChannelSettings& channel)
{
    const SettingPrintList prints = PrintsOf(channel);
    if (m_ids.empty())
        m_first.assign(prints.begin(), prints.end());
    m_ids.push_back(channel.uniqueId);
    m_differences.emplace_back();
    Note(Count() - 1, prints);
}

void ChannelPrints::Note(int place, std::span<const std::uint32_t> prints)
{
    std::vector<Difference>& differences = m_differences[place];
    differences.clear();
    for (std::uint32_t setting = 0; setting < prints.size(); ++setting) {
        if (prints[setting] != m_first[setting])
            differences.push_back({setting, prints[setting]});
    }
}

std::vector<std::uint32_t> ChannelPrints::NotedAt(int place) const
{
    std::vector<std::uint32_t> prints = m_first;
    for (const auto& [setting, print] : m_differences[place])
        prints[setting] = print;
    return prints;
}

bool ChannelPrints::Fit(int place, const ChannelSettings& now) const
{
    return std::ranges::equal(PrintsOf(now), NotedAt(place));
}

void ChannelPrints::Follow(int place, ChannelSettings& edited, const ChannelSettings& now,
                           const ChannelNumbering* numbering)
{
    const std::vector<std::uint32_t> before = NotedAt(place);
    const SettingPrintList own = numbering ? PrintsOf(Renumbered(edited, numbering->toProject)) : PrintsOf(edited);
    const SettingPrintList present = PrintsOf(now);
    std::size_t index = 0;
    const auto follow = [&](auto& setting, const auto& changed) {
        FollowSetting(setting, changed, {before[index], own[index], present[index]});
        ++index;
    };
    if (numbering) {
        const ChannelSettings renumbered = Renumbered(now, numbering->toCopy);
        ForEachSetting(follow, edited, renumbered);
    } else {
        ForEachSetting(follow, edited, now);
    }
    Note(place, present);
}

void ChannelPrints::NoteAlike(int place, const ChannelSettings& edited, const ChannelSettings& now)
{
    std::vector<std::uint32_t> noted = NotedAt(place);
    const SettingPrintList own = PrintsOf(edited);
    const SettingPrintList present = PrintsOf(now);
    for (std::size_t index = 0; index < noted.size(); ++index) {
        if (own[index] == present[index])
            noted[index] = present[index];
    }
    Note(place, noted);
}

Channel* FindInWorkingCopy(const CProject& project, const Channel& channel)
{
    const std::shared_ptr<CProject> copy = project.edit.workingCopy.lock();
    if (!copy)
        return nullptr;
    const auto renumbering = FollowChannels(ChannelIds(project), *copy);
    return copy->channels.Find(renumbering ? (*renumbering)(channel.number) : channel.number);
}

void ShareChannelPrints(const std::shared_ptr<CProject>& workingCopy, const std::shared_ptr<ChannelPrints>& prints)
{
    std::erase_if(PrintsOfCopies(), [](const auto& entry) { return entry.first.expired() || entry.second.expired(); });
    PrintsOfCopies()[workingCopy] = prints;
}

void NoteChangeOfBoth(const CProject& project, const Channel& channel)
{
    const auto found = PrintsOfCopies().find(project.edit.workingCopy);
    const std::shared_ptr<ChannelPrints> prints = found == PrintsOfCopies().end() ? nullptr : found->second.lock();
    const Channel* const edited = prints ? FindInWorkingCopy(project, channel) : nullptr;
    if (edited && channel.number <= prints->Count())
        prints->NoteAlike(channel.number - 1, edited->settings, channel.settings);
}
