#include "features/alarms/ui/history/alarm_history_window.h"

#include "common/brief_notes.h"
#include "common/busy.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/texts.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/texts.h"
#include "features/alarms/ui/history/alarm_history_view.h"
#include "features/alarms/ui/history/texts.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/window_registry.h"
#include "workbench/main/window_requests.h"
#include "workbench/texts.h"

#include <chrono>
#include <future>

namespace {

constexpr QSize WindowSize(1024, 402);
/// Recorded data that begin before this have no clock times.
constexpr TimeValue EarliestClockTime = 10000;
constexpr double DefaultSpanSeconds = 200000;
constexpr TimeRange AllTimes{0, 0};
constexpr double LongestSaveWaitSeconds = 5;
constexpr int SavePollMilliseconds = 20;

struct AlarmReading {
    AlarmHistory entries;
    AlarmFileCondition condition;
};

/// Reads on another thread and keeps the windows alive meanwhile. None when the user cancels.
std::optional<AlarmReading> ReadInBackground(const QString& file, TimeRange range)
{
    constexpr std::chrono::milliseconds Pause{20};
    // One that was cancelled reads on to its end, and is waited for here or when the program ends.
    static std::future<AlarmReading> reading;
    reading = std::async(std::launch::async, [file, range] {
        AlarmReading result;
        result.condition = ReadAlarmFile(file, result.entries, range.first, range.last, true);
        return result;
    });
    std::optional<BusyWindow> window;
    while (reading.wait_for(Pause) != std::future_status::ready) {
        if (!window)
            window.emplace(text::ScanningData, 1, BusyFlag::NoProgressBar);
        if (!window->Update(0))
            return std::nullopt;
    }
    return reading.get();
}

/// None when the user cancels.
std::optional<LoadedAlarms> LoadFile(const QString& file, const Text& title, TimeRange range)
{
    std::optional<AlarmReading> read;
    const WaitCursor wait;
    if (!Guarded("AlarmHistoryView::LoadFile", [&] { read = ReadInBackground(file, range); })) {
        ServiceMessage(text::OperationFailed);
        ServiceMessage(text::RecordModified);
    }
    if (!read)
        return std::nullopt;
    if (read->condition.failed)
        ServiceMessage(text::OperationFailed);
    if (read->condition.modified)
        ServiceMessage(text::FileWasModified);
    return LoadedAlarms{std::move(read->entries), file, Format("%s: %s", title, GetFileBaseName(file))};
}

TimeRange OfferedRange(const CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    const TimeValue now = GetLocalTimeSeconds();
    const TimeRange recorded = project.recorded.fileRange;
    return recorded.first < EarliestClockTime ? TimeRange{now - DefaultSpanSeconds, now} : recorded;
}

std::optional<TimeRange> AskRange(const CProject& project)
{
    const RequestResult answer = ShowRequestDialog(text::ZelkMessage, text::SelectAlarmDisplay, text::AllAlarmsButton,
                                                   text::TimeRangeChoice, {.autoCloseSeconds = BriefNotes::Seconds()});
    if (answer != REQ_NO)
        return answer == REQ_YES ? std::optional(AllTimes) : std::nullopt;
    const TimeRange offered = OfferedRange(project);
    const auto chosen = EditTimeRange({.from = offered.first, .to = offered.last});
    return chosen ? std::optional(TimeRange{chosen->from, chosen->to}) : std::nullopt;
}

/// The latest alarms may still be on their way to the file. A disk that hangs is not waited for.
void AwaitQueuedAlarms(const CProject& project)
{
    SaveManager& saves = TheSaveManager();
    const std::uint64_t queued = saves.SaveMark();
    const double end = GetPerformanceSeconds() + LongestSaveWaitSeconds;
    const PaintedWaits waits(text::ScanningData);
    while (saves.HasPendingSave(project, SaveKind::ProjectAlarms, queued) && GetPerformanceSeconds() < end &&
           !waits.WasCancelled())
        SleepMilliseconds(SavePollMilliseconds);
}

std::optional<LoadedAlarms> LoadProjectAlarms(CProject& project)
{
    AwaitQueuedAlarms(project);
    if (GetAlarmFiles(project).isEmpty()) {
        ServiceMessage(text::NoProjectAlarms);
        return std::nullopt;
    }
    const ProjectUse use(project);
    const std::optional<TimeRange> range = AskRange(project);
    return range ? LoadFile(GetAlarmFileName(project), text::AlarmLogTitle, *range) : std::nullopt;
}

std::unique_ptr<MDIFrame> OpenAlarmHistoryWindow(const WindowRequest& request)
{
    std::optional<LoadedAlarms> alarms =
        request.project ? LoadProjectAlarms(*request.project) : LoadGlobalAlarms(false);
    if (!alarms || (request.project && request.project->document.closing))
        return nullptr;
    const QString title = alarms->title;
    std::unique_ptr<MDIFrame> frame = LogListView::MakeFrame(
        std::make_unique<AlarmHistoryView>(request.project, std::move(*alarms)), title, WindowSize);
    if (const auto* target = std::any_cast<AlarmHistoryRequest>(&request.parameters); target && target->time != 0)
        static_cast<AlarmHistoryView*>(frame->View())->ScrollToTime(target->time);
    return frame;
}

} // namespace

std::optional<LoadedAlarms> LoadGlobalAlarms(bool choose)
{
    const QString folder = GetProgramPath(ProgramPath::GlobalAlarmsFolder);
    const QStringList names = ListLogNames(folder, "*.alm");
    if (names.isEmpty()) {
        ServiceMessage(text::NoGlobalAlarms);
        return std::nullopt;
    }
    const qsizetype chosen = choose ? RunSelectionWindow(names, text::SelectGlobalAlarmFile) : names.size() - 1;
    if (chosen < 0)
        return std::nullopt;
    return LoadFile(JoinPath(folder, names[chosen] + ".alm"), text::GlobalAlarmLogTitle, AllTimes);
}

void RegisterAlarmHistoryWindow()
{
    TheWindowRegistry().Register(WindowKind::AlarmHistory, OpenAlarmHistoryWindow);
}
