#include "engine/project/alarms/alarm_files.h"
#include "engine/project/model/project.h"
#include "engine/project/saving/save_manager.h"
#include "features/alarms/ui/history/alarm_history_view.h"
#include "measurements.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_registry.h"

#include <QHeaderView>
#include <QTemporaryDir>

#include <algorithm>

namespace {

constexpr TimeValue Start = 1715000000;

void WriteAlarms(CProject& project, int count)
{
    const Channel& channel = project.channels.Append({});
    AlarmLines lines;
    for (int alarm = 0; alarm < count; ++alarm) {
        const TimeValue came = Start + 2 * alarm;
        FormatChannelValueLine(lines, project, channel, 0, {.kind = AlarmLineKind::Raised, .eventTime = came});
        FormatChannelValueLine(lines, project, channel, 0,
                               {.kind = AlarmLineKind::Cleared, .eventTime = came, .endTime = came + 1});
    }
    SaveAlarms(project, lines, Start);
    TheSaveManager().Drain();
}

} // namespace

bool MeasureHistoryWindow(int count)
{
    const QTemporaryDir folder;
    const std::shared_ptr<CProject> project = MakeProject();
    project->files.path = folder.filePath("Flood.pro");
    WriteAlarms(*project, count);
    std::printf("History window, %d alarms\n", count);

    const auto read = [&] {
        LoadedAlarms alarms;
        ReadAlarmFile(folder.filePath("Flood.alm"), alarms.entries, 0, 0, true);
        return alarms;
    };
    std::unique_ptr<MDIFrame> frame;
    // The list is filled between other events.
    const auto fillList = [&] {
        while (static_cast<AlarmHistoryView&>(*frame->View()).List().GetItemCount() < count)
            QApplication::processEvents();
    };
    Time("open", [&] {
        frame = LogListView::MakeFrame(std::make_unique<AlarmHistoryView>(project, read()), {}, {1024, 402});
        fillList();
    });
    auto& view = static_cast<AlarmHistoryView&>(*frame->View());
    frame->grab();
    Time("paint", [&] { frame->grab(); });
    Time("turn the order", [&] { emit view.List().horizontalHeader()->sectionClicked(0); });
    Time("select all", [&] { view.List().selectAll(); });
    Time("acknowledge all", [&] {
        TheCommandRegistry().Execute(AlarmHistoryView::Acknowledge, &view.Commands());
        fillList();
    });
    Time("write them", [] { TheSaveManager().Drain(); });
    return std::ranges::count_if(read().entries, [](const auto& alarm) { return alarm.ackTime != 0; }) == count;
}
