#include "engine/project/daf/daf_editing.h"

#include "common/connector.h"
#include "common/files/text_cursor.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/stored_text.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/daf_buffers.h"

#include <algorithm>

namespace {

struct Definition {
    DAFInfo entry;
    QStringList sources;
};

std::optional<DAFZoneInfo> ParseZone(TextCursor& cursor, int channelCount)
{
    DAFZoneInfo zone;
    int lines = -1;
    ScanNumbers(cursor.TakeLine(), zone.start, zone.end, lines);
    if (lines < 0 || lines > channelCount)
        return std::nullopt;
    zone.channels.resize(lines);
    for (int line = 0; line < lines; ++line) {
        DAFChannelInfo channel;
        int number = 0;
        std::uint32_t percent = 0;
        ScanNumbers(cursor.TakeLine(), number, channel.checked, channel.lowOffset, channel.highOffset, percent);
        if (number < 1 || number > channelCount)
            return std::nullopt;
        channel.percent = Flags<DAFPercent>::FromRaw(percent);
        zone.channels.resize(std::max<std::size_t>(zone.channels.size(), number));
        zone.channels[number - 1] = channel;
    }
    return zone;
}

std::optional<Definition> ParseDefinition(const QByteArray& text, int channelCount)
{
    TextCursor cursor(text);
    Definition definition;
    DAFInfo& entry = definition.entry;
    int unused = 0;
    int zones = 0;
    int channels = 0;
    ScanNumbers(cursor.TakeLine(), unused, unused, entry.twoReferenceCurves, zones, channels);
    cursor.SkipLine();
    cursor.SkipLine();
    entry.name = cursor.TakeText();

    for (; zones > 0; --zones) {
        auto zone = ParseZone(cursor, channelCount);
        if (!zone)
            return std::nullopt;
        entry.zones.push_back(std::move(*zone));
    }
    for (; channels > 0; --channels) {
        const int number = LeadingInt(cursor.TakeLine());
        if (number < 1 || number > channelCount)
            return std::nullopt;
        entry.checkedChannels.push_back(number - 1);
    }
    while (!cursor.AtEnd())
        definition.sources += cursor.TakeText();
    definition.sources.removeAll(QString());
    if (entry.name.isEmpty() || !IsValidDAFName(entry.name))
        return std::nullopt;
    return definition;
}

/// The first reference file is the lower envelope.
bool BuildEntryFiles(CProject& project, int index, const QStringList& sources)
{
    MakeAFReferenceNames(project, index);
    DAFInfo& entry = project.settings.dynamicAlarmFiles[index];
    if (!BuildDAFBandFiles(project, sources, entry.secondReferenceFile, entry.referenceFile))
        return false;
    return SaveDAF(project, index);
}

} // namespace

bool ImportDAF(CProject& project, const QString& definition)
{
    if (!WaitForQueuedData(project))
        return false;
    const auto parsed = ParseDefinition(ToStoredText(definition), project.channels.Count());
    if (!parsed) {
        WriteLogLine("CProject::ImportDAF");
        return false;
    }

    std::vector<DAFInfo>& entries = project.settings.dynamicAlarmFiles;
    const int index = static_cast<int>(entries.size());
    {
        const ProjectLock lock(project);
        entries.push_back(parsed->entry);
    }
    const bool built = BuildEntryFiles(project, index, parsed->sources);
    {
        const ProjectLock lock(project);
        if (!built) {
            entries.pop_back();
            WriteLogLine("CProject::ImportDAF");
            return false;
        }
        // Controllers may send the same one for each run. Its files have been replaced by now.
        const auto isFormer = [&name = parsed->entry.name](const DAFInfo& entry) {
            return entry.name.compare(name, Qt::CaseInsensitive) == 0;
        };
        entries.erase(std::remove_if(entries.begin(), entries.end() - 1, isFormer), entries.end() - 1);
        project.settings.alarms.dynamicAlarmFileIndex = static_cast<int>(entries.size()) - 1;
        project.settings.alarms.useDynamicAlarmFile = true;
        InitDAFBuffers(project);
    }
    SaveConfiguration(project);
    Connected<PluginHooks>().DAFCreated(project);
    return true;
}

std::optional<int> SplitDAFZone(CProject& project, int entryIndex, double time)
{
    if (entryIndex < 0 || entryIndex >= std::ssize(project.settings.dynamicAlarmFiles))
        return std::nullopt;
    const ProjectLock lock(project);
    std::vector<DAFZoneInfo>& zones = project.settings.dynamicAlarmFiles[entryIndex].zones;
    if (zones.empty()) {
        zones.push_back({.start = 0, .end = time, .channels = std::vector<DAFChannelInfo>(project.channels.Count())});
        return 0;
    }
    const auto split = std::ranges::find_if(zones, [time](const DAFZoneInfo& zone) { return zone.end > time; });
    if (split == zones.end())
        return std::nullopt;
    DAFZoneInfo later = *split;
    split->end = later.start = time;
    const auto added = zones.insert(split + 1, std::move(later));
    return static_cast<int>(added - zones.begin());
}

void RemoveDAFZone(std::vector<DAFZoneInfo>& zones, int index)
{
    if (zones.size() < 2 || index < 0 || index >= std::ssize(zones))
        return;
    if (index == 0)
        zones[1].start = zones[0].start;
    else
        zones[index - 1].end = zones[index].end;
    zones.erase(zones.begin() + index);
}

bool IsDAFInUse(const CProject& project, int entryIndex)
{
    const AlarmSettings& alarms = project.settings.alarms;
    return project.IsMeasuring() && alarms.useDynamicAlarmFile && alarms.dynamicAlarmFileIndex == entryIndex;
}
