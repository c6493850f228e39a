#include "features/remote/consumption_link.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/strings/number_lists.h"
#include "common/strings/stored_text.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "features/consumption/resource_analysis.h"
#include "features/remote/client/client_requests.h"

#include <cmath>

namespace {

constexpr int MostGridLines = 1000;

QString FormatChannels(const SignedChannels& channels)
{
    return JoinIntList(channels.positions) + u';' + JoinIntList(channels.signs);
}

SignedChannels ReadChannels(PayloadReader& reader, const CProject& project)
{
    const QString line = reader.Line();
    const auto numbers = [](const QString& list, qsizetype count) {
        std::vector<int> values;
        for (const QString& number : list.split(u',', Qt::SkipEmptyParts))
            values.push_back(CheckedIndex(LeadingInt(number), count));
        return values;
    };
    return {numbers(line.section(u';', 0, 0), project.channels.Count()),
            numbers(line.section(u';', 1, 1), static_cast<int>(ChannelSign::Minus) + 1)};
}

QByteArray FormatAnalysis(const QString& name, const ResourceAnalysisInfo& analysis)
{
    const RADisplaySettings& display = analysis.display;
    return FormatStored("%s\n%s\n%s\n%X,%d,%lf,%d,%lf,%d,%d,%d,%lf,%lf,%.15g,0,0,0\n%s\n%s\n", name, analysis.name,
                        FormatChannels(analysis.channels), display.color, analysis.ignoreCounters.enabled,
                        analysis.ignoreCounters.value, analysis.range, analysis.interval, display.options.Raw(),
                        analysis.unit, display.lines, display.minimum, display.maximum, display.divisor,
                        analysis.windowTitle, display.unit);
}

ResourceAnalysisInfo ReadAnalysis(PayloadReader& reader, const CProject& project)
{
    ResourceAnalysisInfo analysis;
    RADisplaySettings& display = analysis.display;
    analysis.name = reader.Line();
    analysis.channels = ReadChannels(reader, project);
    NumberScanner numbers(reader.RawLine());
    std::uint32_t options = 0;
    constexpr int NumbersAfterColor = 9;
    RequireOfPeer(numbers.ReadHex(display.color) && numbers.Skip(',') &&
                  numbers.ReadList(',', analysis.ignoreCounters.enabled, analysis.ignoreCounters.value, analysis.range,
                                   analysis.interval, options, analysis.unit, display.lines, display.minimum,
                                   display.maximum) == NumbersAfterColor);
    if (double divisor = 0; numbers.ReadNext(divisor) && std::isnormal(divisor))
        display.divisor = divisor;
    display.options = Flags<RADisplayOption>::FromRaw(options);
    CheckedIndex(static_cast<int>(analysis.range), static_cast<int>(RARange::Hour) + 1);
    CheckedIndex(static_cast<int>(analysis.unit), static_cast<int>(RAUnit::Seconds) + 1);
    CheckedIndex(display.lines, MostGridLines);
    RequireOfPeer(analysis.interval > 0 && analysis.interval < INT_MAX &&
                  std::isfinite(display.maximum - display.minimum));
    analysis.windowTitle = reader.Line();
    display.unit = reader.Line();
    return analysis;
}

QByteArray FormatReport(const QString& name, const RAReportInfo& report)
{
    QByteArray text =
        FormatStored("%s\n%s\n%s\n%d,%d,%d,%d,%d,%d,%.15g,0,0\n%s\n%s\n%s\n", name, report.name, report.title,
                     report.automatic, report.print, DistributionGroupCount, static_cast<int>(report.items.size()),
                     report.writeFile, report.ignoreCounters.enabled, report.ignoreCounters.value, report.printer,
                     report.printLayout, report.exportFile);
    for (const Color color : report.colors)
        text += FormatBytes("%X\n", color);
    text += report.schedule.Format();
    for (const RAReportItemInfo& item : report.items)
        text += FormatStored("%s\n%s\n%s\n%s\n%s\n%d,0,0,0\n\n\n", item.text, FormatChannels(item.channels), item.unit,
                             item.formula, item.costType, item.distributionGroup);
    return text;
}

RAReportItemInfo ReadReportItem(PayloadReader& reader, const CProject& project)
{
    RAReportItemInfo item;
    item.text = reader.Line();
    item.channels = ReadChannels(reader, project);
    for (QString* text : {&item.unit, &item.formula, &item.costType})
        *text = reader.Line();
    item.distributionGroup = CheckedIndex(reader.Int(), DistributionGroupCount + 1);
    reader.RawLine();
    reader.RawLine();
    return item;
}

RAReportInfo ReadReport(PayloadReader& reader, const CProject& project)
{
    constexpr int RequiredNumbers = 5;
    RAReportInfo report;
    report.name = reader.Line();
    report.title = reader.Line();
    int colors = 0;
    int items = 0;
    RequireOfPeer(ScanNumbers(reader.RawLine(), report.automatic, report.print, colors, items, report.writeFile,
                              report.ignoreCounters.enabled, report.ignoreCounters.value) >= RequiredNumbers);
    for (QString* text : {&report.printer, &report.printLayout, &report.exportFile})
        *text = reader.Line();
    for (int index = 0, count = reader.CheckedCount(colors); index < count; ++index) {
        if (NumberScanner line(reader.RawLine()); index < DistributionGroupCount)
            line.ReadHex(report.colors[index]);
    }
    TextCursor schedule(reader.Rest());
    report.schedule.Parse(schedule);
    reader.Bytes(schedule.Rest().data() - reader.Rest().data());
    for (items = reader.CheckedCount(items); items > 0; --items)
        report.items.push_back(ReadReportItem(reader, project));
    return report;
}

/// Clients do not send them.
void KeepEnteredValues(RAReportInfo& report, std::vector<RAReportItemInfo> stored)
{
    const auto question = [](const RAReportItemInfo& item) { return std::tie(item.text, item.formula); };
    for (RAReportItemInfo& item : report.items) {
        const auto same = std::ranges::find(stored, question(item), question);
        if (same == stored.end())
            continue;
        item.enteredValue = same->enteredValue;
        stored.erase(same); // the next one with this text has an answer of its own
    }
}

RemoteAnswer SendDefinition(ZClient& client, const CProject& view, ZServCommand command, const QByteArray& text)
{
    const auto refused = AskNumber(client, view.remote.serverConnection, command,
                                   {.projectGuid = view.settings.serverGuid, .text = text});
    return !refused ? RemoteAnswer::Failed : *refused != 0 ? RemoteAnswer::InUse : RemoteAnswer::Done;
}

} // namespace

RemoteAnswer ConsumptionLink::ZClientSetResourceAnalysis(CProject& view, const QString& name,
                                                         const ResourceAnalysisInfo& analysis)
{
    return SendDefinition(m_client, view, ZSERV_CMD_SET_RESOURCE_ANALYSIS, FormatAnalysis(name, analysis));
}

RemoteAnswer ConsumptionLink::ZClientSetResourceReport(CProject& view, const QString& name, const RAReportInfo& report)
{
    return SendDefinition(m_client, view, ZSERV_CMD_SET_RESOURCE_REPORT, FormatReport(name, report));
}

RemoteAnswer ConsumptionLink::FetchCostFile(CProject& view, const QString& localFile, bool reserve)
{
    switch (ZClientGetServerFile(m_client, view, SharedFile::ResourceCosts, localFile, reserve)) {
    case ServerFileResult::Loaded:
        return RemoteAnswer::Done;
    case ServerFileResult::InUse:
        return RemoteAnswer::InUse;
    case ServerFileResult::Missing:
        return RemoteAnswer::Missing;
    default:
        return RemoteAnswer::Failed;
    }
}

bool ConsumptionLink::SendCostFile(CProject& view, const QString& localFile)
{
    return ZClientPutServerFile(m_client, view, SharedFile::ResourceCosts, localFile);
}

void ConsumptionLink::ReleaseCostFile(CProject& view)
{
    ZClientReleaseServerFile(m_client, view, SharedFile::ResourceCosts);
}

bool TakeAnalysis(CProject& project, PayloadReader reader)
{
    const QString name = reader.Line();
    ResourceAnalysisInfo analysis = ReadAnalysis(reader, project);
    ResourceAnalysisInfo* stored = name.isEmpty() ? nullptr : FindAnalysis(project, name);
    if (stored && (stored->state->busy || stored->state->inEdit))
        return false;
    if (stored && stored->name == analysis.name && HaveSameBars(*stored, analysis)) {
        const std::scoped_lock lock(RADataPointsLock());
        analysis.state = stored->state;
        *stored = analysis;
        stored->state->nextRunTime = RAState::DueAtOnce;
    } else {
        StoreAnalysis(project, stored ? std::optional<int>(stored - project.settings.analyses.data()) : std::nullopt,
                      analysis);
    }
    return true;
}

bool TakeReport(CProject& project, PayloadReader reader)
{
    const QString name = reader.Line();
    RAReportInfo report = ReadReport(reader, project);
    const std::vector<RAReportInfo>& reports = project.settings.reports;
    const auto stored = name.isEmpty() ? reports.end() : std::ranges::find(reports, name, &RAReportInfo::name);
    if (stored != reports.end() && stored->inEdit)
        return false;
    if (stored != reports.end())
        KeepEnteredValues(report, stored->items);
    StoreReport(project, stored != reports.end() ? std::optional<int>(stored - reports.begin()) : std::nullopt, report);
    return true;
}
