#include "features/value_windows/ui/numeric/num_print_dialog.h"

#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/number_lists.h"
#include "common/texts.h"
#include "engine/project/dataops/copying/project_extraction.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/printouts.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/files/texts.h"
#include "toolkit/printing/print_document.h"

namespace {

constexpr int LongestList = 80;
constexpr int LargestStep = 10000;

} // namespace

NumPrintDialog::NumPrintDialog(CProject& project, NumPrintJob preset)
    : XDialog("Printing setup"), m_project(project), m_job(std::move(preset)),
      m_list(Format("1-%d", project.channels.Count()))
{
    Form times = Body().Group("Time range");
    m_start = times.Display(IdStartTime, "Start time:");
    m_end = times.Display(IdEndTime, "End time:");
    m_start->setAlignment(Qt::AlignCenter);
    m_end->setAlignment(Qt::AlignCenter);
    times.Button(
        IdSetTimeRange, "Set time range", [this] { ChooseTimes(); }, Icon::Clock);
    ShowTimes();

    Form channels = Body().Group("Channels");
    const auto choice = channels.Radios(
        {}, m_channels, {{IdChannelSelection, "Channel selection"}, {IdVisibleChannels, "Visible channels"}},
        Qt::Horizontal);
    channels.Edit(IdChannelList, {}, m_list).MaxLength(LongestList).EnabledIf(choice->Button(0));
    Body().Number(IdStep, "Use every", m_job.step).Range(1, LargestStep).Unit("scan");
}

void NumPrintDialog::ChooseTimes()
{
    m_job.times = SelectTimeRange(m_project, m_job.times, {.wholeRecording = true}).value_or(m_job.times);
    ShowTimes();
}

void NumPrintDialog::ShowTimes()
{
    m_start->setText(ProjectTimeToText(m_project, m_job.times.first));
    m_end->setText(ProjectTimeToText(m_project, m_job.times.last));
}

NumPrintJob NumPrintDialog::Job() const
{
    if (m_channels == Channels::Visible)
        return m_job;
    std::vector<std::uint8_t> chosen;
    ParseRangeList(m_list, chosen, m_project.channels.Count());
    NumPrintJob job{m_job.times, {}, m_job.step};
    for (const Channel* channel : SortedChannels(m_project)) {
        if (channel->number <= std::ssize(chosen) && chosen[channel->number - 1])
            job.positions.push_back(channel->number - 1);
    }
    return job;
}

void PrintNumTable(const NumTable& table, const NumPrintJob& job, PageLayoutPtr& layout)
{
    CProject& project = table.Project();
    const ProjectUse use(project);
    NumPrintout printout(table, job);
    if (!printout.HasRecords())
        return ShowMessage(text::ZelkServiceMessage, text::NoDataAvailable);
    if (!GetLayoutSelection(layout, {&project, PrintLayoutSlot::OfflineNumeric}))
        return;
    const PageLayoutPtr chosen = layout;
    AnnouncePrintout(project, job.times, PrintoutCode::NumericWindow);
    PrintDocument({.name = NumPrintout::DocumentName(project), .layout = chosen.get()}, printout,
                  printout.Scope(MakePrintScope(&project).printId));
}
