#include "engine/project/file/sections/sections.h"

#include "common/strings/number_lists.h"

namespace {

constexpr int ColorsPerAnalysis = 1;
constexpr int ReportForm = 1;
constexpr int EmptyLinesAfterAnalysis = 3;
constexpr int EmptyLinesAfterItem = 4;

/// "0,4;0,1": the positions, then their signs.
QString ChannelsText(const SignedChannels& channels)
{
    return JoinIntList(channels.positions) + u';' + JoinIntList(channels.signs);
}

std::vector<int> Numbers(const QString& text)
{
    std::vector<int> numbers;
    for (const QString& number : text.split(u',', Qt::SkipEmptyParts))
        numbers.push_back(LeadingInt(number));
    return numbers;
}

SignedChannels ReadChannels(SectionReader& in)
{
    const QString line = in.TextLine();
    return {Numbers(line.section(u';', 0, 0)), Numbers(line.section(u';', 1, 1))};
}

void WriteAnalysis(SectionWriter& out, const ResourceAnalysisInfo& analysis)
{
    const RADisplaySettings& display = analysis.display;
    out.Fields(analysis.ignoreCounters.enabled, Fixed{analysis.ignoreCounters.value}, analysis.range, ColorsPerAnalysis,
               Fixed{analysis.interval}, Fixed{display.minimum}, analysis.unit, display.options, Fixed{display.maximum},
               display.lines, Fixed{display.divisor}, Reserved{6});
    out.TextLine(analysis.name);
    out.TextLine(analysis.windowTitle);
    out.TextLine(ChannelsText(analysis.channels));
    out.Fields(0, Hex{display.color, true}, Reserved{5});
    out.TextLine(display.unit);
    out.EmptyLines(1 + EmptyLinesAfterAnalysis);
}

ResourceAnalysisInfo ReadAnalysis(SectionReader& in)
{
    ResourceAnalysisInfo analysis;
    RADisplaySettings& display = analysis.display;
    int colorCount = 0;
    in.Fields(analysis.ignoreCounters.enabled, analysis.ignoreCounters.value, analysis.range, colorCount,
              analysis.interval, display.minimum, analysis.unit, display.options, display.maximum, display.lines,
              display.divisor);
    in.TextLine(analysis.name);
    in.TextLine(analysis.windowTitle);
    analysis.channels = ReadChannels(in);
    if (NumberScanner colorLine(in.Line()); colorLine.ReadDouble() && colorLine.Skip(','))
        colorLine.ReadHex(display.color);
    in.TextLine(display.unit);
    in.SkipLines(1 + EmptyLinesAfterAnalysis);
    return analysis;
}

void WriteItem(SectionWriter& out, const RAReportItemInfo& item)
{
    out.Fields(item.distributionGroup, Reserved{5});
    for (const QString& line :
         {ChannelsText(item.channels), item.text, item.unit, item.formula, item.costType, item.enteredValue})
        out.TextLine(line);
    out.EmptyLines(EmptyLinesAfterItem);
}

RAReportItemInfo ReadItem(SectionReader& in)
{
    RAReportItemInfo item;
    if (const int group = in.Number(); group >= 0 && group <= DistributionGroupCount)
        item.distributionGroup = group;
    item.channels = ReadChannels(in);
    for (QString* line : {&item.text, &item.unit, &item.formula, &item.costType, &item.enteredValue})
        in.TextLine(*line);
    in.SkipLines(EmptyLinesAfterItem);
    return item;
}

void WriteReport(SectionWriter& out, const RAReportInfo& report)
{
    out.Fields(report.items.size(), report.automatic, report.print, report.writeFile, report.ignoreCounters.enabled,
               Fixed{report.ignoreCounters.value}, Reserved{7});
    for (const QString& line : {report.name, report.title, report.printer, report.printLayout, report.exportFile})
        out.TextLine(line);
    out.Raw(report.schedule.Format());
    for (const Color color : report.colors)
        out.Fields(Hex{color, true});
    for (const RAReportItemInfo& item : report.items)
        WriteItem(out, item);
}

RAReportInfo ReadReport(SectionReader& in)
{
    RAReportInfo report;
    int itemCount = 0;
    in.Fields(itemCount, report.automatic, report.print, report.writeFile, report.ignoreCounters.enabled,
              report.ignoreCounters.value);
    for (QString* line : {&report.name, &report.title, &report.printer, &report.printLayout, &report.exportFile})
        in.TextLine(*line);
    report.schedule.Parse(in.Cursor());
    for (Color& color : report.colors)
        NumberScanner(in.Line()).ReadHex(color);
    in.Repeat(itemCount, [&](int) { report.items.push_back(ReadItem(in)); });
    return report;
}

template <class Record>
void ReadRecords(QByteArrayView section, std::vector<Record>& records, Record (*read)(SectionReader&))
{
    SectionReader in(section);
    in.SkipLines(1);
    records.clear();
    in.Repeat(in.Number(), [&](int) { records.push_back(read(in)); });
}

} // namespace

void WriteConsumption(SectionWriter& out, const ProjectSettings& settings)
{
    out.Section(ProjectKey::ResourceAnalyses, settings.analyses.size(), Reserved{4});
    for (const ResourceAnalysisInfo& analysis : settings.analyses)
        WriteAnalysis(out, analysis);
    out.Section(ProjectKey::ResourceReports, settings.reports.size(), ReportForm, Reserved{3});
    for (const RAReportInfo& report : settings.reports)
        WriteReport(out, report);
}

void ReadConsumption(QByteArrayView analyses, QByteArrayView reports, ProjectSettings& settings)
{
    ReadRecords(analyses, settings.analyses, ReadAnalysis);
    ReadRecords(reports, settings.reports, ReadReport);
}
