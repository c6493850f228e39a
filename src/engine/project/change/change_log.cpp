#include "engine/project/change/change_log.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/ports/network.h"
#include "engine/project/change/channel_changes.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/users/users.h"

#include <algorithm>

namespace {

constexpr QChar NoteSeparator = u'\t';

bool IsSameInAnyCase(const QString& a, const QString& b)
{
    return a.compare(b, Qt::CaseInsensitive) == 0;
}

bool IsSameInformation(const ProjectDescription& a, const ProjectDescription& b)
{
    return a.enterprise == b.enterprise && a.group == b.group && a.operatorName == b.operatorName &&
           std::ranges::equal(a.comments, b.comments, IsSameInAnyCase) &&
           std::ranges::equal(a.commentTitles, b.commentTitles, IsSameInAnyCase);
}

const char* UnitText(TimeUnit unit)
{
    return unit == TimeUnit::Hours ? "h" : unit == TimeUnit::Minutes ? "min" : "s";
}

QString DynamicAlarmFileText(const ProjectSettings& settings)
{
    const int index = settings.alarms.dynamicAlarmFileIndex;
    const bool inUse =
        settings.alarms.useDynamicAlarmFile && index >= 0 && index < std::ssize(settings.dynamicAlarmFiles);
    return inUse ? settings.dynamicAlarmFiles[index].name : OnOffText(false);
}

QStringList DescribeGeneralChanges(const CProject& project, const CProject& configuration, Flags<ChangeMark> marks)
{
    const ProjectSettings& now = configuration.settings;
    const ProjectSettings& before = project.settings;
    QStringList lines;
    if (marks.Has(ChangeMark::GroupManager))
        lines << LoadResourceText(text::GroupManager);
    if (!IsSameInAnyCase(now.functionFile, before.functionFile))
        lines << Format("New user function file: %s  (%s)", now.functionFile, before.functionFile);
    if (!IsSameInAnyCase(now.polynomialFile, before.polynomialFile))
        lines << Format("New polynomial file: %s  (%s)", now.polynomialFile, before.polynomialFile);
    if (!IsSameInformation(now.description, before.description))
        lines << LoadResourceText(text::ProjectInformation);
    if (!IsNearlyEqual(now.interval.seconds, before.interval.seconds))
        lines << Format("Sample rate: %g s (%g s)", now.interval.seconds, before.interval.seconds);
    if (marks.Has(ChangeMark::AutoFile))
        lines << "AutoFile";
    if (marks.Has(ChangeMark::DataReduction))
        lines << Format("Data reduction: %s  (%s)", FormatDataReduction(configuration), FormatDataReduction(project));
    if (marks.Has(ChangeMark::TimeControl))
        lines << Format("DAQ time control: %s  (%s)", FormatAutoTimes(configuration), FormatAutoTimes(project));
    return lines;
}

QStringList DescribeStopChanges(const ProjectSettings& now, const ProjectSettings& before)
{
    const auto duration = [](const AutoStopDuration& stop) {
        return Format("%s, %d hours and %d minutes", OnOffText(stop.enabled), stop.hours, stop.minutes);
    };
    const auto scans = [](const AutoStopScans& stop) {
        return Format("%s, %d scans", OnOffText(stop.enabled), stop.count);
    };
    QStringList lines;
    if (now.autoStopDuration != before.autoStopDuration)
        lines << Format("DAQ duration: %s (%s)", duration(now.autoStopDuration), duration(before.autoStopDuration));
    if (now.autoStopScans != before.autoStopScans)
        lines << Format("DAQ stop after: %s (%s)", scans(now.autoStopScans), scans(before.autoStopScans));
    return lines;
}

QStringList DescribeAlarmChanges(const ProjectSettings& before, const ProjectSettings& now, const QStringList& actions)
{
    QStringList lines;
    for (const QString& action : actions)
        lines << "Alarm action,  " + action;
    if (now.alarms.useDynamicAlarmFile != before.alarms.useDynamicAlarmFile ||
        now.alarms.dynamicAlarmFileIndex != before.alarms.dynamicAlarmFileIndex)
        lines << Format("Dynamic alarm file: %s (%s)", DynamicAlarmFileText(now), DynamicAlarmFileText(before));
    return lines;
}

QStringList DescribeMarkedAreas(Flags<ChangeMark> marks)
{
    QStringList lines;
    if (marks.Has(ChangeMark::Defaults))
        lines << "Project defaults";
    if (marks.Has(ChangeMark::Extras))
        lines << "Project extras";
    if (marks.Has(ChangeMark::AutomationExport))
        lines << LoadResourceText(text::AutomationExport);
    if (marks.Has(ChangeMark::AutomationPrint))
        lines << LoadResourceText(text::AutomationPrintout);
    if (marks.Has(ChangeMark::AutomationScripts))
        lines << LoadResourceText(text::AutomationScripts);
    return lines;
}

/// Channels are compared by position, so a new first one makes all of them differ.
QStringList ListChannelChanges(const CProject& project, const CProject& configuration)
{
    if (project.channels.Count() < ManyChannels)
        return DescribeChannelChanges(project, configuration);
    QStringList lines;
    DoLongWork("Saving project...", BusyFlag::NoCancel,
               [&](const WorkReport&) { lines = DescribeChannelChanges(project, configuration); });
    return lines;
}

/// What the settings themselves do not tell.
struct ChangeNote {
    AuditTexts texts;
    Flags<ChangeMark> marks;
    QStringList alarmActions;
};

ChangeNote ReadChangeNote(const QString& note)
{
    const QStringList fields = note.split(NoteSeparator);
    return {ReadOriginator(note), Flags<ChangeMark>::FromRaw(fields.value(4).toUInt()), fields.mid(5)};
}

} // namespace

QString MakeChangeNote(const QString& comment, Flags<ChangeMark> marks, const QStringList& alarmActions)
{
    const LoginInfo login = GetLoginInfo();
    QStringList fields{comment, login.name, login.userId, GetLocalHostName(), QString::number(marks.Raw())};
    fields += alarmActions;
    std::ranges::transform(fields, fields.begin(), BlankControlChars);
    return fields.join(NoteSeparator);
}

/// An older program sends the comment alone, or with the user.
AuditTexts ReadOriginator(const QString& changeNote)
{
    const QStringList fields = changeNote.split(NoteSeparator);
    return {.comment = fields[0], .user = fields.value(1), .userId = fields.value(2), .computer = fields.value(3)};
}

QString LogConfigurationChanges(CProject& project, const CProject& configuration)
{
    if (!project.IsRemoteView() && !project.HasRecordedData() && !project.IsMeasuring())
        return {};

    const ChangeNote note = project.edit.commentSupplied
                                ? ReadChangeNote(configuration.settings.changeComment)
                                : ChangeNote{{}, configuration.edit.changeMarks, configuration.edit.pendingChangeLines};
    QStringList lines = DescribeGeneralChanges(project, configuration, note.marks);
    lines << DescribeStopChanges(configuration.settings, project.settings)
          << DescribeAlarmChanges(project.settings, configuration.settings, note.alarmActions)
          << DescribeMarkedAreas(note.marks) << ListChannelChanges(project, configuration);
    if (configuration.channels.Count() != project.channels.Count())
        lines << Format("Numbers of channels changed: %d (%d)", configuration.channels.Count(),
                        project.channels.Count());

    // Nobody is there to ask when the change came from elsewhere, even if it brought no comment.
    if (project.edit.commentSupplied) {
        TheAuditTrail().LogProjectActions(AuditAction::ProjectChanged, project, lines, note.texts);
        return note.texts.comment;
    }
    QString comment;
    TheAuditTrail().LogProjectChange(AuditAction::ProjectChanged, project, lines, comment);
    return comment;
}

QString FormatDataReduction(const CProject& project)
{
    const DataReduction& reduction = project.settings.reduction;
    if (reduction.type != ReductionType::Controlled)
        return reduction.type == ReductionType::NoSaving ? LoadResourceText(text::NoSaving) : OnOffText(false);

    QString result = LoadResourceText(text::Controlled);
    if (reduction.intervalSaving) {
        result += Format(" Interval: %g %s, mean values %s;", reduction.interval, UnitText(reduction.intervalUnit),
                         OnOffText(reduction.saveMeans));
    }
    if (reduction.alarmSaving)
        result += Format(" Saving on %d alarms;", reduction.minimumAlarmChannels);
    return result + Format(" First scan %s", OnOffText(reduction.alwaysSaveFirstScan));
}

QString FormatAutoTimes(const CProject& project)
{
    const auto describe = [&](const Text& label, const AutoTime& time) {
        return time.enabled ? Format("%s: %s  ", label, ProjectTimeToText(project, time.time)) : QString();
    };
    const QString result =
        describe(text::StartTime, project.settings.autoStart) + describe(text::StopTime, project.settings.autoStop);
    return result.isEmpty() ? OnOffText(false) : result;
}
