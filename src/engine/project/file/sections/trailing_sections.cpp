#include "engine/project/file/sections/sections.h"

#include "engine/project/model/project_locks.h"

#include <algorithm>

namespace {

/// A section that is cut out ends at the first of these.
constexpr std::array TrailingKeys = {
    ProjectKey::ScreenItems,      ProjectKey::TriggerDevice,   ProjectKey::Triggers,      ProjectKey::TimeSync,
    ProjectKey::SaveMode,         ProjectKey::SecondCopy,      ProjectKey::ImportInfo,    ProjectKey::TagManagement,
    ProjectKey::ResourceAnalyses, ProjectKey::ResourceReports, ProjectKey::Cloud,         ProjectKey::Sql,
    ProjectKey::Aliases,          ProjectKey::UserAlarmLevels, ProjectKey::ChangeComment, ProjectKey::MeasurementStarts,
};

QByteArray CutOutSection(const SectionReader& body, QByteArrayView key)
{
    const qsizetype start = FindKeyLine(body.Rest(), key);
    if (start < 0)
        return {};
    QByteArrayView content = body.Rest().sliced(start + key.size());
    for (const char* next : TrailingKeys) {
        if (const qsizetype end = FindKeyLine(content, next); end >= 0)
            content.truncate(end);
    }
    QByteArray section = key.toByteArray().append(content);
    return section.endsWith('\n') ? section : section.append('\n');
}

/// Some keys count whatever follows their word.
QByteArrayView WithoutColon(QByteArrayView key)
{
    return key.chopped(1);
}

void WriteTriggers(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::TriggerDevice, settings.triggerDevice.type, settings.triggerDevice.specifier, Reserved{1});
    out.Section(ProjectKey::Triggers, settings.triggers.size(), Fixed{settings.pretriggerInterval}, Reserved{1});
    for (const TriggerInfo& trigger : settings.triggers)
        out.Fields(trigger.comparison, trigger.channelNumber, Fixed{trigger.threshold}, trigger.kind, Reserved{3});
    out.SetLineEnd(CrLf);
    out.Section(ProjectKey::TimeSync, settings.timeSync.enabled, settings.timeSync.hourOffset,
                settings.timeSync.minuteOffset, Reserved{1});
    out.SetLineEnd(Lf);
}

void ReadTriggers(const SectionReader& body, ProjectSettings& settings)
{
    body.Section(ProjectKey::TriggerDevice, settings.triggerDevice.type, settings.triggerDevice.specifier);
    if (auto in = body.Find(ProjectKey::Triggers)) {
        int count = 0;
        in->Fields(count, settings.pretriggerInterval);
        in->Repeat(count, [&](int) {
            TriggerInfo& trigger = settings.triggers.emplace_back();
            in->Fields(trigger.comparison, trigger.channelNumber, trigger.threshold, trigger.kind);
        });
    }
    body.Section(ProjectKey::TimeSync, settings.timeSync.enabled, settings.timeSync.hourOffset,
                 settings.timeSync.minuteOffset);
}

void WritePairs(SectionWriter& out, const std::vector<IdentifierInfo>& pairs)
{
    for (const IdentifierInfo& pair : pairs) {
        out.TextLine(pair.identifier);
        out.TextLine(pair.replacement);
        out.EmptyLines(1);
    }
}

/// The count line, then the pairs. They end at the next key at the latest.
void ReadPairs(SectionReader& in, std::vector<IdentifierInfo>& pairs)
{
    const auto atKey = [&in] {
        return std::ranges::any_of(TrailingKeys, [&in](const char* key) { return in.Rest().startsWith(key); });
    };
    for (int count = in.Number(); count > 0 && !in.AtEnd() && !atKey(); --count) {
        IdentifierInfo& pair = pairs.emplace_back();
        in.TextLine(pair.identifier);
        in.TextLine(pair.replacement);
        in.SkipLines(1);
    }
}

void WriteImportInfo(SectionWriter& out, const ImportInfo& info)
{
    out.Section(ProjectKey::ImportInfo, info.serialNumber);
    out.TextLine(info.batchName);
    out.TextLine(info.lotNumber);
    out.EmptyLines(3);
    out.Fields(info.entries.size(), Reserved{1});
    WritePairs(out, info.entries);
}

void ReadImportInfo(SectionReader& in, ImportInfo& info)
{
    in.TextLine(info.serialNumber);
    in.TextLine(info.batchName);
    in.TextLine(info.lotNumber);
    in.SkipLines(3);
    ReadPairs(in, info.entries);
}

void WriteMeasurementStarts(SectionWriter& out, const MeasurementStarts& starts)
{
    std::scoped_lock lock(DataFileLock());
    out.Section(ProjectKey::MeasurementStarts, starts.keep, starts.times.size(), Reserved{2});
    out.SetLineEnd(CrLf);
    for (const double time : starts.times)
        out.Fields(Fixed{time});
    out.SetLineEnd(Lf);
}

void ReadMeasurementStarts(SectionReader& in, MeasurementStarts& starts)
{
    int count = 0;
    in.Fields(starts.keep, count);
    in.Repeat(count, [&](int) { in.Fields(starts.times.emplace_back()); });
}

} // namespace

void WriteTrailingSections(SectionWriter& out, const ProjectSettings& settings)
{
    const TagManagement& tags = settings.tagManagement;

    WriteScreenItems(out, settings.screens);
    WriteTriggers(out, settings);
    out.Section(ProjectKey::SaveMode, settings.format.saveMode, Reserved{1});
    out.Section(ProjectKey::SecondCopy, settings.secondCopy.enabled, Reserved{1});
    out.TextLine(settings.secondCopy.path);
    WriteImportInfo(out, settings.importInfo);
    out.Section(ProjectKey::TagManagement, tags.targetColumn, tags.updateAutomatically, tags.useLockedSetups,
                Reserved{1});
    WriteConsumption(out, settings);
    out.Section(ProjectKey::Cloud, settings.cloudConnection, Reserved{6});
    out.Section(ProjectKey::Sql, settings.sqlConnection, Reserved{6});
    out.TextLine(settings.sqlTableName);
    out.EmptyLines(2);
    out.Section(ProjectKey::Aliases, settings.aliases.size(), Reserved{3});
    WritePairs(out, settings.aliases);
    out.Section(ProjectKey::UserAlarmLevels, settings.alarms.userAlarmLevelsText);
    if (!settings.changeComment.isEmpty())
        out.Section(ProjectKey::ChangeComment, settings.changeComment);
    WriteMeasurementStarts(out, settings.measurementStarts);
}

void ReadTrailingSections(const SectionReader& body, ProjectSettings& settings)
{
    settings.screens = ReadScreenItems(CutOutSection(body, ProjectKey::ScreenItems), settings.fileVersion);
    ReadConsumption(CutOutSection(body, ProjectKey::ResourceAnalyses), CutOutSection(body, ProjectKey::ResourceReports),
                    settings);
    ReadTriggers(body, settings);
    body.Section(ProjectKey::SaveMode, settings.format.saveMode);
    if (auto in = body.Find(ProjectKey::SecondCopy)) {
        in->Fields(settings.secondCopy.enabled);
        in->TextLine(settings.secondCopy.path);
        // Without a name the copy would go to the root folder.
        if (settings.secondCopy.path.trimmed().isEmpty())
            settings.secondCopy.enabled = false;
    }
    if (auto in = body.Find(ProjectKey::ImportInfo))
        ReadImportInfo(*in, settings.importInfo);
    TagManagement& tags = settings.tagManagement;
    body.Section(ProjectKey::TagManagement, tags.targetColumn, tags.updateAutomatically, tags.useLockedSetups);
    body.Section(WithoutColon(ProjectKey::Cloud), settings.cloudConnection);
    if (auto in = body.Find(WithoutColon(ProjectKey::Sql))) {
        in->Fields(settings.sqlConnection);
        in->TextLine(settings.sqlTableName);
    }
    if (auto in = body.Find(ProjectKey::Aliases))
        ReadPairs(*in, settings.aliases);
    if (auto in = body.Find(ProjectKey::UserAlarmLevels))
        in->TextLine(settings.alarms.userAlarmLevelsText);
    if (auto in = body.Find(ProjectKey::ChangeComment))
        in->TextLine(settings.changeComment);
    if (auto in = body.Find(ProjectKey::MeasurementStarts))
        ReadMeasurementStarts(*in, settings.measurementStarts);
}
