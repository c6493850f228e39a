#include "engine/project/file/sections/sections.h"

namespace {

constexpr int ScriptScheduleCount = 1;
constexpr bool HasExportLines = true;
constexpr bool HasExportSchedule = true;
constexpr int AlwaysOne = 1;

void ReadScriptsAndExport(SectionReader& in, AutomationSettings& automation)
{
    ScriptSettings& scripts = automation.scripts;
    AutoExportSettings& exports = automation.autoExport;
    int scheduleCount = 0;
    bool hasExportLines = false;
    int eventCount = 0;
    in.Fields(automation.flags, scheduleCount, hasExportLines);
    in.Fields(eventCount, scripts.scanCallInterval, scripts.leadTime);
    if (hasExportLines) {
        exports.invalidValue = 0; // what files without the second section exported
        in.Fields(exports.useFixedFile, exports.overwrite, exports.delimiter, exports.exportEvents);
        in.TextLine(exports.file);
    }
    in.FillTable(eventCount, scripts.events, [&](ScriptEventEntry& event) {
        in.Fields(event.enabled, event.mode);
        in.TextLine(event.file);
    });
    if (scheduleCount >= ScriptScheduleCount)
        scripts.schedule.Parse(in.Cursor());
}

void WriteChannelChoice(SectionWriter& out, bool selectedChannels, const std::vector<int>& channels)
{
    if (!selectedChannels)
        return;
    out.Fields(channels.size(), Reserved{3});
    for (const int number : channels)
        out.Fields(number);
}

/// What follows the numbers of a statistic or alarm printout.
template <class Options>
void WritePrintTarget(SectionWriter& out, const Options& options)
{
    WriteChannelChoice(out, options.selectedChannels, options.channels);
    out.TextLine(options.printLayout);
    out.TextLine(options.printer);
    out.EmptyLines(1);
}

template <class Options>
void ReadPrintTarget(SectionReader& in, Options& options)
{
    if (options.selectedChannels)
        in.Repeat(in.Number(), [&](int) { options.channels.push_back(in.Number()); });
    in.TextLine(options.printLayout);
    in.TextLine(options.printer);
    in.SkipLines(1);
}

void WriteStatisticPrint(SectionWriter& out, const StatisticPrintOptions& options)
{
    out.Fields(options.selectedChannels, options.minimum, options.mean, options.maximum, options.standardDeviation,
               options.meanKineticTemperature, options.range.mode, options.range.count, options.range.unit,
               options.decimals, Reserved{3});
    WritePrintTarget(out, options);
}

void ReadStatisticPrint(SectionReader& in, StatisticPrintOptions& options)
{
    in.Fields(options.selectedChannels, options.minimum, options.mean, options.maximum, options.standardDeviation,
              options.meanKineticTemperature, options.range.mode, options.range.count, options.range.unit,
              options.decimals);
    ReadPrintTarget(in, options);
}

void WriteAlarmPrint(SectionWriter& out, const ScheduledAlarmPrint& print)
{
    const AlarmPrintOptions& options = print.options;
    out.Fields(print.enabled, Reserved{5});
    out.Fields(options.selectedChannels, options.reportType, options.range.mode, options.range.count,
               options.range.unit, options.items, Reserved{3});
    WritePrintTarget(out, options);
}

void ReadAlarmPrint(SectionReader& in, ScheduledAlarmPrint& print)
{
    AlarmPrintOptions& options = print.options;
    in.Fields(print.enabled);
    in.Fields(options.selectedChannels, options.reportType, options.range.mode, options.range.count, options.range.unit,
              options.items);
    ReadPrintTarget(in, options);
}

void ReadGraphicPrints(const SectionReader& body, AutomationSettings& automation)
{
    if (auto in = body.Find(ProjectKey::OldPrintLayout)) {
        const QString layout = in->TextLine();
        for (GraphicPrintOptions& print : automation.graphicPrints) {
            print.useWindowLayout = automation.flags.Has(AUTOMATION_LEGACY_WINDOW_LAYOUT);
            print.windowLayout = layout;
        }
        automation.flags.Clear(AUTOMATION_LEGACY_WINDOW_LAYOUT);
    }
    if (auto in = body.Find(ProjectKey::OldTrendPrinter))
        in->TextLine(automation.graphicPrints[PrintAtAutoFile].printer);

    if (auto in = body.Find(ProjectKey::GraphicPrints)) {
        int scheduledCount = 0;
        int count = 0;
        in->Fields(scheduledCount, count);
        in->FillTable(count, automation.graphicPrints, [&](GraphicPrintOptions& print) {
            in->SkipLines(1);
            print.ReadFromText(in->Cursor());
        });
    }
}

void ReadStatisticPrints(SectionReader& in, AutomationSettings& automation)
{
    int scheduledCount = 0;
    int count = 0;
    in.Fields(scheduledCount, count);
    in.FillTable(scheduledCount, automation.scheduledStatisticPrints, [&](ScheduledStatisticPrint& print) {
        in.Fields(print.enabled);
        ReadStatisticPrint(in, print.options);
        print.schedule.Parse(in.Cursor());
    });
    in.FillTable(count, automation.statisticPrints, [&](StatisticPrintOptions& options) {
        in.SkipLines(1);
        ReadStatisticPrint(in, options);
    });
}

} // namespace

void WriteAutomation(SectionWriter& out, const AutomationSettings& automation)
{
    const ScriptSettings& scripts = automation.scripts;
    const AutoExportSettings& exports = automation.autoExport;
    out.Section(ProjectKey::Automation, automation.flags, ScriptScheduleCount, HasExportLines, Reserved{3});
    out.Fields(ScriptEventCount, scripts.scanCallInterval, Shortest{scripts.leadTime}, Reserved{1});
    out.SetLineEnd(CrLf);
    out.Fields(exports.useFixedFile, exports.overwrite, exports.delimiter, exports.exportEvents, AlwaysOne,
               Reserved{2});
    out.TextLine(exports.file);
    out.SetLineEnd(Lf);
    for (const ScriptEventEntry& event : scripts.events) {
        out.Fields(event.enabled, event.mode, Reserved{4});
        out.TextLine(event.file);
    }
    out.Raw(scripts.schedule.Format());

    out.Section(ProjectKey::Automation2, exports.invalidOutput, Fixed{exports.invalidValue}, HasExportSchedule,
                exports.byScheduler, Reserved{5});
    out.TextLine(exports.invalidText);
    out.TextLine(exports.reservedText);
    out.TextLine(scripts.buttonText);
    out.EmptyLines(3);
    out.Raw(exports.schedule.Format());
}

void ReadAutomation(const SectionReader& body, AutomationSettings& automation)
{
    auto first = body.Find(ProjectKey::Automation);
    if (!first)
        return;
    ReadScriptsAndExport(*first, automation);
    if (auto in = first->Find(ProjectKey::Automation2)) {
        AutoExportSettings& exports = automation.autoExport;
        int ignored = 0;
        in->Fields(exports.invalidOutput, exports.invalidValue, ignored, exports.byScheduler);
        in->TextLine(exports.invalidText);
        in->TextLine(exports.reservedText);
        in->TextLine(automation.scripts.buttonText);
        in->SkipLines(3);
        exports.schedule.Parse(in->Cursor());
    }
}

void WriteAutomaticPrints(SectionWriter& out, const AutomationSettings& automation)
{
    out.Section(ProjectKey::GraphicPrints, Reserved{1}, automation.graphicPrints.size(), Reserved{5});
    for (const GraphicPrintOptions& print : automation.graphicPrints) {
        out.Fields(Reserved{5});
        out.Lines(print.Write());
    }

    out.Section(ProjectKey::StatisticPrints, automation.scheduledStatisticPrints.size(),
                automation.statisticPrints.size(), Reserved{5});
    for (const ScheduledStatisticPrint& print : automation.scheduledStatisticPrints) {
        out.Fields(print.enabled, Reserved{5});
        WriteStatisticPrint(out, print.options);
        out.Raw(print.schedule.Format());
    }
    for (const StatisticPrintOptions& options : automation.statisticPrints) {
        out.Fields(Reserved{5});
        WriteStatisticPrint(out, options);
    }

    out.Section(ProjectKey::ScheduledAlarmPrints, automation.scheduledAlarmPrints.size(), Reserved{5});
    for (const ScheduledAlarmPrint& print : automation.scheduledAlarmPrints) {
        WriteAlarmPrint(out, print);
        out.Raw(print.schedule.Format());
    }
    out.Section(ProjectKey::AlarmPrints, automation.alarmPrints.size(), Reserved{5});
    for (const ScheduledAlarmPrint& print : automation.alarmPrints)
        WriteAlarmPrint(out, print);
}

void ReadAutomaticPrints(const SectionReader& body, AutomationSettings& automation)
{
    ReadGraphicPrints(body, automation);
    if (auto in = body.Find(ProjectKey::StatisticPrints))
        ReadStatisticPrints(*in, automation);
    if (auto in = body.Find(ProjectKey::ScheduledAlarmPrints)) {
        in->FillTable(in->Number(), automation.scheduledAlarmPrints, [&](ScheduledAlarmPrint& print) {
            ReadAlarmPrint(*in, print);
            print.schedule.Parse(in->Cursor());
        });
    }
    if (auto in = body.Find(ProjectKey::AlarmPrints)) {
        in->FillTable(in->Number(), automation.alarmPrints,
                      [&](ScheduledAlarmPrint& print) { ReadAlarmPrint(*in, print); });
    }
}
