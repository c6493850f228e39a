#include "features/value_windows/ui/statistics/statistic_options_dialog.h"

#include "engine/settings/files/file_selection.h"
#include "features/analysis/statistics/texts.h"
#include "workbench/dialogs/channel_selection_dialog.h"
#include "workbench/dialogs/dialog_helpers.h"

namespace {

constexpr int LongestPeriod = 999;
constexpr int LongestPath = 260;

} // namespace

DialogStatisticOptions::DialogStatisticOptions(CProject& project, Mode mode, StatisticPrintOptions preset)
    : XDialog("Statistics options"), options(std::move(preset)), m_edited(project),
      m_channelChoice(options.selectedChannels)
{
    SetHelpContext(text::StatisticsTopic.id);
    AddChannels(project);
    AddStatistics();
    if (mode == Mode::ScheduledPrint || mode == Mode::FilePrint) {
        AddTimeRange(mode);
        AddLayout();
    }
    if (mode != Mode::ButtonAction)
        AddPrinter(project);
}

void DialogStatisticOptions::AddChannels(CProject& project)
{
    Form row = Body().Group("Channels").Row();
    const auto choice =
        row.Radios({}, m_channelChoice, {{IdAllChannels, "All channels"}, {IdSelectedChannels, "Selected channels"}},
                   Qt::Horizontal);
    const auto choose = [this, &project] {
        FollowChannels();
        SelectChannels(project, options.channels, 1);
    };
    row.Button(IdChannelList, "Define channel list", choose).EnabledIf(choice->Button(1));
}

void DialogStatisticOptions::AddStatistics()
{
    Form group = Body().Group(text::StatisticsTopic);
    Form row = group.Row();
    Form left = row.Column();
    left.Check(IdMinimum, "Minimum", options.minimum);
    left.Check(IdMean, "Mean value", options.mean);
    left.Check(IdMaximum, "Maximum", options.maximum);
    Form right = row.Column();
    right.Check(IdDeviation, "Standard deviation", options.standardDeviation);
    right.Check(IdMkt, "MKT", options.meanKineticTemperature);
    group.Choice(IdDecimals, "Decimal places:", options.decimals,
                 {"Channel format", "0", "1", "2", "3", "4", "5", "6"});
}

void DialogStatisticOptions::AddTimeRange(Mode mode)
{
    const UiText sinceTrigger = mode == Mode::FilePrint ? UiText(text::FromStartOfFile) : UiText("From last trigger");
    Form row = Body().Group("Time range").Row();
    const auto choice =
        row.Radios({}, options.range.mode, {{IdSinceTrigger, sinceTrigger}, {IdLastPeriod, "Last"}}, Qt::Horizontal);
    row.Number(IdPeriodCount, {}, options.range.count).Range(1, LongestPeriod).EnabledIf(choice->Button(1));
    row.Choice(IdPeriodUnit, {}, options.range.unit, {"Minutes", "Hours", "Days"}).EnabledIf(choice->Button(1));
}

void DialogStatisticOptions::AddLayout()
{
    Form group = Body().Group("Print layout");
    const auto layout = group.Edit(IdLayout, {}, options.printLayout).MaxLength(LongestPath);
    group.Beside(layout).BrowseButton(IdBrowseLayout, [layout] {
        if (const QString file = SelectPrinterLayoutFile(); !file.isEmpty())
            layout->setText(file);
    });
}

void DialogStatisticOptions::AddPrinter(const CProject& project)
{
    m_printer = Body().Group("Printer").Add(IdPrinter, new XComboBox);
    FillPrinterCombo(*m_printer, options.printer, &project);
}

void DialogStatisticOptions::FollowChannels()
{
    if (const auto renumber = m_edited.TakeRenumbering()) {
        std::ranges::transform(options.channels, options.channels.begin(), *renumber);
        std::erase(options.channels, 0);
    }
}

bool DialogStatisticOptions::OnValidate()
{
    FollowChannels();
    options.selectedChannels = m_channelChoice != 0;
    if (m_printer)
        options.printer = GetComboSelectionText(*m_printer);
    return true;
}
