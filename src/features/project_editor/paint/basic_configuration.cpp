#include "features/project_editor/paint/print_tables.h"

#include "common/format.h"
#include "common/time/texts.h"
#include "engine/devices/texts.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/texts.h"
#include "features/project_editor/paint/texts.h"
#include "workbench/texts.h"

namespace {

/// Empty for a number that a damaged file has put outside the list.
template <class Index>
QString Pick(Index index, std::initializer_list<PromptText> texts)
{
    return QStringList(texts.begin(), texts.end()).value(static_cast<int>(index));
}

QString StandardAutoFileText(const AutoFileSettings& files)
{
    const QString period = Pick(files.standardPeriod, {text::Hourly, text::Daily, text::Monthly, text::Weekly});
    const QString kept = files.filesToKeep == 0 ? LoadResourceText(text::All) : QString::number(files.filesToKeep);
    return Format("%s,%s          %s: %s", text::GridStandard,
                  period.isEmpty() ? LoadResourceText(text::Monthly) : period, text::GridKeepFiles, kept);
}

QString FixpointText(const AutoFileSettings& files)
{
    QString line =
        Format("-%s %s ", text::GridFixpointTrigger,
               Pick(files.fixpointPeriod, {text::GridEveryHour, text::GridEverySixHours, text::GridEveryTwelveHours,
                                           text::Daily, text::Weekly, text::Monthly}));
    if (files.fixpointPeriod == FixpointPeriod::Weekly) {
        const QString day =
            Pick(files.fixpointWeekday, {text::GridMonday, text::GridTuesday, text::GridWednesday, text::GridThursday,
                                         text::GridFriday, text::GridSaturday, text::GridSunday});
        line += Format("%s %dh:%d:m", day, files.fixpointHour, files.fixpointMinute);
    }
    return line;
}

QString ExtendedAutoFileText(const AutoFileSettings& files)
{
    QString line = Format("%s    %s:%d %s:%d", text::GridExtended, text::GridStartNumber, files.startNumber,
                          text::GridEndNumber, files.endNumber);
    if (!files.stopAtEnd)
        line += Format("%s: %d", text::GridRestartNumber, files.restartNumber);
    if (files.triggers.Has(AutoFileTrigger::Interval)) {
        line += Format("-%s %d%s %d%s %d%s", text::GridIntervalTrigger, files.intervalDays, text::DurationDays,
                       files.intervalHours, text::GridHours, files.intervalMinutes, text::GridMinutes);
    }
    return files.triggers.Has(AutoFileTrigger::Fixpoint) ? line + FixpointText(files) : line;
}

QString AutoFileText(const AutoFileSettings& files)
{
    switch (files.mode) {
    case AutoFileMode::Off:
        return LoadResourceText(text::Off);
    case AutoFileMode::Standard:
        return StandardAutoFileText(files);
    case AutoFileMode::Extended:
        return ExtendedAutoFileText(files);
    default:
        return {};
    }
}

QString ReductionText(const DataReduction& reduction)
{
    if (reduction.type == ReductionType::Off || reduction.type == ReductionType::NoSaving)
        return Pick(reduction.type, {text::Off, text::NoSaving});
    if (!reduction.intervalSaving)
        return LoadResourceText(text::Controlled);
    return Format("%s  %s: %g%s", text::Controlled, text::GridIntervalSaving, reduction.interval,
                  Pick(reduction.intervalUnit, {"s", "m", "h"}));
}

} // namespace

QStringList BasicConfigurationLines(const CProject& project)
{
    const ProjectSettings& settings = project.settings;
    QStringList lines{Format("%s:", text::GridBaseConfiguration), {}};
    const auto add = [&lines](const PromptText& label, const QString& value) {
        if (!value.isEmpty())
            lines << (label.isEmpty() ? value : label + ": " + value);
    };

    add(text::Project, project.Name());
    lines << Format("%s %g %c", text::GridSampleRate, settings.interval.value, settings.interval.unit);
    add(text::GridFunctionFile, settings.functionFile);
    add(text::GridPolynomialFile, settings.polynomialFile);
    add(text::GridCompany, settings.description.enterprise);
    add(text::Group, settings.description.group);
    add(text::GridOperator, settings.description.operatorName);
    for (int index = 0; index < ProjectCommentCount; ++index)
        add(settings.description.commentTitles[index], settings.description.comments[index]);
    add(text::AutoFile, AutoFileText(settings.autoFile));
    add(text::GridDataReduction, ReductionText(settings.reduction));
    if (settings.autoStart.enabled)
        add(text::GridAutoStart, ProjectTimeToText(project, settings.autoStart.time));
    if (settings.autoStop.enabled)
        add(text::GridAutoStop, ProjectTimeToText(project, settings.autoStop.time));
    if (const AutoStopDuration& duration = settings.autoStopDuration; duration.enabled)
        lines << Format(text::GridStopAfterDuration, duration.hours, duration.minutes);
    if (settings.autoStopScans.enabled)
        lines << Format(text::GridStopAfterScans, settings.autoStopScans.count);
    return lines;
}
