#include "features/export/ui/automation/print_option_dialogs.h"

#include "common/connector.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "workbench/dialogs/channel_selection_dialog.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

constexpr int LongestPath = 260;
constexpr int MostPages = 15;
constexpr int LongestPeriod = 999;

} // namespace

void TidyChannelList(const CProject& project, std::vector<int>& numbers, bool inUse)
{
    std::erase_if(numbers, [&](int number) { return !inUse || !project.channels.Find(number); });
    std::ranges::sort(numbers);
}

void PrintOptionsDialog::AddChannels(Bound<int> selected, std::vector<int>& numbers)
{
    Form row = Body().Group("Channels:").Row();
    const auto choice = row.Radios({}, std::move(selected),
                                   {{IdAllChannels, "All channels"}, {IdSelectedChannels, "Selected channels"}});
    row.Button(IdChannelList, "Define channel list", [this, &numbers] { SelectChannels(m_project, numbers, 1); })
        .EnabledIf(choice->Button(1));
}

Field<XEdit> PrintOptionsDialog::AddLayoutField(Form form, QString& file)
{
    return AddPathField(form, IdLayout, IdBrowseLayout, {}, file, SelectPrinterLayoutFile).MaxLength(LongestPath);
}

void PrintOptionsDialog::AddPrinter(QString& printer)
{
    AddPrinterChoice(*this, Body().Group("Printer:"), IdPrinter, printer, &m_project);
}

DialogGraphicPrintOptions::DialogGraphicPrintOptions(CProject& project, const CProject& document,
                                                     GraphicPrintOptions preset)
    : PrintOptionsDialog("Print options", project), options(std::move(preset)),
      m_channels(options.channels.begin(), options.channels.end())
{
    AddChannels(options.channelSelection, m_channels);
    AddPages();
    AddWindowLayouts(document);
    Form layout = Body().Group("Print layout:").Row();
    const auto useLayout = layout.Check(IdUsePrintLayout, {}, options.usePrintLayout);
    AddLayoutField(layout, options.printLayoutFile).EnabledIf(useLayout);
    AddPrinter(options.printer);
}

void DialogGraphicPrintOptions::AddPages()
{
    Form group = Body().Group("Pages:");
    Form row = group.Row();
    const auto mode = row.Radios({}, options.pageMode,
                                 {{IdByCount, "Fixed number of pages:"}, {IdByTime, "Fixed time range per page:"}});
    Form values = row.Column();
    values.ChoiceOfValues(IdPages, {}, options.pageCount, NumberItems(1, MostPages)).EnabledIf(mode->Button(0));
    const auto time = values.Number(IdTimePerPage, {}, options.timeRange).EnabledIf(mode->Button(1));
    values.Beside(time).Choice(IdTimeUnit, {}, options.timeUnit, {"S", "M", "H"});
    group.Check(IdAutoscale, "X-axis autoscaling", options.autoscaleXAxis);
}

void DialogGraphicPrintOptions::AddWindowLayouts(const CProject& document)
{
    QString& stored = options.windowLayout;
    // A name alone is one of the project's.
    const QString chosen = stored.isEmpty() || stored.contains(u'\t') ? stored : stored + "\t0";
    // A server may have common layouts that this computer lacks.
    const QStringList references = WithChosen(Connected<WindowLayouts>().TrendLayoutReferences(document), {chosen});
    QStringList names;
    for (const QString& reference : references)
        names.append(reference.section(u'\t', 0, 0));
    const Bound<int> position{[references, chosen] { return std::max<int>(references.indexOf(chosen), 0); },
                              [references, &stored](int index) { stored = references.value(index); }};

    Form row = Body().Group("Window layout:").Row();
    const auto use = row.Check(IdUseWindowLayout, {}, options.useWindowLayout);
    row.Choice(IdWindowLayout, {}, position, names).Width(30).EnabledIf(use);
}

bool DialogGraphicPrintOptions::OnValidate()
{
    TidyChannelList(m_project, m_channels, options.channelSelection == GraphicPrintOptions::ChannelSelection::Listed);
    options.channels.assign(m_channels.begin(), m_channels.end());
    return true;
}

DialogAlarmPrintOptions::DialogAlarmPrintOptions(CProject& project, AlarmPrintOptions preset, bool forAutoFile)
    : PrintOptionsDialog("Alarm print options", project), options(std::move(preset))
{
    AddChannels(options.selectedChannels, options.channels);
    Form groups = Body().Row();
    Form items = groups.Group("Output items:");
    items.Check(IdTag, "Tag", FlagBit(options.items, AlarmPrintItem::Tag));
    items.Check(IdComment, "Comment", FlagBit(options.items, AlarmPrintItem::Comment));
    groups.Group("Report type:")
        .Radios({}, options.reportType, {{IdList, "Alarm list"}, {IdStatistics, "Alarm statistics"}});

    Form range = Body().Group("Time range:").Row();
    const auto mode = range.Radios(
        {}, options.range.mode,
        {{IdSinceTrigger, forAutoFile ? "AutoFile" : "From last trigger"}, {IdLastPeriod, "Last"}}, Qt::Horizontal);
    range.Number(IdPeriodCount, {}, options.range.count).Range(1, LongestPeriod).EnabledIf(mode->Button(1));
    range.Choice(IdPeriodUnit, {}, options.range.unit, {"Minutes", "Hours", "Days"}).EnabledIf(mode->Button(1));
    AddLayoutField(Body().Group("Print layout:"), options.printLayout);
    AddPrinter(options.printer);
}

bool DialogAlarmPrintOptions::OnValidate()
{
    TidyChannelList(m_project, options.channels, true);
    return true;
}

Field<XComboBox> AddPrinterChoice(FormHost& host, Form form, int id, QString& printer, const CProject* project)
{
    const auto list = form.Add(id, new XComboBox);
    FillPrinterCombo(*list, printer, project);
    host.AddExchange({}, [list, &printer] { printer = GetComboSelectionText(*list); });
    return list;
}
