#include "app/core/main_tick.h"

#include "app/core/application.h"
#include "app/core/queued_commands.h"
#include "app/core/shutdown.h"
#include "app/kiosk/screen_saver.h"
#include "app/service/keep_alive.h"
#include "app/service/service_companion.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/system/gui_call.h"
#include "common/system/low_memory.h"
#include "common/system/main_tick_rest.h"
#include "common/system/program_state.h"
#include "common/system/system_info.h"
#include "common/time/clock.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/acquisition/watchdog/watchdog.h"
#include "engine/hooks/automatic_export.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/daf/daf_streaming.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/view_state.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/queues/script_queue.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "features/scripting/script_runner.h"
#include "platform/process.h"
#include "platform/stop_signal.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QScopedValueRollback>

#include <algorithm>
#include <cmath>

namespace {

constexpr std::chrono::milliseconds TickInterval{50};
constexpr std::chrono::milliseconds LongestRest{500};
constexpr double LoadTraceSeconds = 600;

/// The numbers by which the log and a crash report say where the tick was.
enum class TickStep {
    Projects = 3,
    Connections = 5,
    Alarms = 7,
    Messages = 8,
    Queues = 12,
    Windows = 15,
    Supervision = 16
};

template <class Work>
void RunStep(TickStep step, Work work)
{
    StepMarker() = static_cast<int>(step);
    try {
        work();
    } catch (...) {
        LogCaughtException(FormatBytes("CMainFrame::OnTimer GE=%d", step).constData());
    }
}

} // namespace

MainTick::MainTick() : m_wake(MainTickWake().Descriptor(), QSocketNotifier::Read), m_tickTime(GetLocalTimeSeconds())
{
    m_timer.setTimerType(Qt::PreciseTimer);
    m_wake.setEnabled(false);
    QObject::connect(&m_wake, &QSocketNotifier::activated, &m_timer, [this] { EndRest(); });
    // Qt does not fire a timer again while its handler waits in a dialog, so each pass is an event of its own.
    QObject::connect(
        &m_timer, &QTimer::timeout, &m_timer,
        [this] { m_timer.isActive() && !OnlyPainting::IsOn() ? OnTimer() : void(); }, Qt::QueuedConnection);
    // While the thread only paints, timers are not served.
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, &m_timer,
                     [this] { m_timer.isActive() && OnlyPainting::IsOn() ? OnPainting() : void(); });
}

void MainTick::Start()
{
    m_timer.start(TickInterval);
}

void MainTick::Stop()
{
    m_timer.stop();
}

void MainTick::OnTimer()
{
    const WorkForOthers::Interruption ownWork;
    m_tickTime = GetLocalTimeSeconds();
    const double now = GetPerformanceSeconds();
    const bool fullSecond = std::floor(now) != std::floor(std::exchange(m_passStart, now));
    SuperviseWatchdog();
    RunStep(TickStep::Projects, [this] { ServeProjects(); });
    RunStep(TickStep::Connections, [] { Connected<RemoteClient>().ZClientReconnectService(); });
    RunStep(TickStep::Alarms, [this] { m_alarms.CheckNewAlarms(AlarmWatch::Mode::Periodic); });
    RunStep(TickStep::Messages, [] {
        if (TheApp().GetStartPhase() != StartPhase::Starting && TheMessageLog().HasNewMessages())
            TheMessageLog().HandleNewMessage();
    });
    RunStep(TickStep::Queues, [this] { ServeQueues(); });
    RunStep(TickStep::Windows, [&] { Connected<MainWindow>().OnMainTimer(fullSecond); });
    if (fullSecond)
        RunStep(TickStep::Supervision, [this] { ServeEverySecond(); });
    if (m_reloadUserFile.exchange(false))
        ReadUserFile();
    if (platform::IsStopRequested())
        TheApp().Closing().OnStopRequest();
    if (IsServiceMode() && m_timer.isActive())
        PlanNextPass();
}

void MainTick::OnPainting()
{
    SuperviseWatchdog();
    RunStep(TickStep::Alarms, [this] { m_alarms.CheckNewAlarms(AlarmWatch::Mode::Periodic); });
}

void MainTick::RequestUserFileReload()
{
    m_reloadUserFile = true;
    WakeMainTick();
}

bool MainTick::HasWork() const
{
    const auto needsTick = [](const std::shared_ptr<CProject>& project) {
        // The measurement thread sees the jobs of those that it measures.
        return !project->IsMeasuring() || project->document.closePending || HasJobsForMainTick(*project);
    };
    return IsMainTickInUse() || m_reloadUserFile || platform::IsStopRequested() ||
           FoundWatchdogCard() != WatchdogCardKind::None || TheApp().GetStartPhase() != StartPhase::Started ||
           TheApp().Closing().IsClosingProjects() || !TheCommandQueue().IsEmpty() || !TheScriptQueue().IsEmpty() ||
           TheMessageLog().HasNewMessages() || Connected<PrintQueue>().QueuedJobCount() > 0 ||
           Connected<BatchSession>().IsLoaded() || std::ranges::any_of(ProjectDocuments(), needsTick);
}

void MainTick::PlanNextPass()
{
    using std::chrono::milliseconds;
    m_isOftenWoken &= MainTickWake().Clear();
    milliseconds pause = TickInterval;
    const bool rests = !m_isOftenWoken && !HasWork();
    if (rests) {
        // Schedules fall due as the clock comes to a new second.
        constexpr double MillisecondsPerSecond = 1000;
        const double toNextSecond = std::floor(m_tickTime) + 1 - GetLocalTimeSeconds();
        pause =
            std::clamp(milliseconds(std::lround(toNextSecond * MillisecondsPerSecond) + 1), TickInterval, LongestRest);
    }
    m_wake.setEnabled(rests);
    if (m_timer.intervalAsDuration() != pause)
        m_timer.start(pause);
}

void MainTick::EndRest()
{
    m_wake.setEnabled(false);
    const std::chrono::duration<double> sinceLast(GetPerformanceSeconds() - m_passStart);
    const auto left = TickInterval - std::chrono::duration_cast<std::chrono::milliseconds>(sinceLast);
    m_isOftenWoken = left > std::chrono::milliseconds(0);
    if (m_timer.isActive())
        m_timer.start(std::clamp(left, std::chrono::milliseconds(1), TickInterval));
}

void MainTick::ServeProjects()
{
    if (m_inProjectLoop)
        return;
    const QScopedValueRollback guard(m_inProjectLoop, true);
    RunProjectTick();
    Shutdown& shutdown = TheApp().Closing();
    m_projectJobsPending = false;
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        m_projectJobsPending |= !project->views.repaintQueue.empty();
        CheckDAFReload(*project);
        if (shutdown.IsClosingProjects())
            project->document.closePending = true;
        RepaintNextView(*project);
    }
    ClosePendingProjects();
    if (shutdown.IsClosingProjects())
        shutdown.StartSmartQuitTimer();
}

void MainTick::ServeQueues()
{
    Connected<PrintQueue>().DispatchPrintQueue();
    Connected<AutomaticExport>().ServeExports();
    if (!IsServiceMode())
        Connected<LoginControl>().CheckAutomaticLogout();
    // A box that a script or a command has opened keeps others waiting no longer than one from a menu would.
    const QWidget* const box = QApplication::activeModalWidget();
    if (!TheApp().Scripts().RunNextQueuedScript() && box)
        TheApp().Scripts().RunInBetween();
    const bool isOfCommand = box && box != m_boxBeforeCommand;
    const QScopedValueRollback known(m_boxBeforeCommand, box);
    TheCommandQueue().RunNext(m_tickTime, RunQueuedCommand, isOfCommand);
    if (IsNormalMode())
        m_schedulers.RunGlobalSchedulers(m_tickTime);
    Connected<RemoteServer>().ZServApplyRemoteAcknowledgements();
    Connected<BatchSession>().OnMainTimer();
    if (TheApp().GetStartPhase() == StartPhase::Started && !TheApp().Closing().IsClosingProjects())
        TheDAManager().StartAwaitedProjects();
}

void MainTick::ServeEverySecond()
{
    TraceLoad();
    FlushTraceBuffer(false);
    if (TheApp().Restarter().FollowSettings())
        TheApp().InstallCrashReport();
    if (IsServiceMode()) {
        FlushServiceStatus();
        return;
    }
    SetScreenSaverActive(!Settings()->alarms.disableScreenSaver);
    if (IsServiceClient())
        SyncWithService();
    Connected<MainWindow>().ShowActiveProjectWindows(false);
}

void MainTick::TraceLoad()
{
    if (TakeLowMemoryReport()) {
        WriteLogLine("Low mem error");
        AddDeviceMessage(MessageKind::NotEnoughMemory);
    }
    constexpr int BytesPerMegabyte = 1 << 20;
    if (std::abs(m_tickTime - m_lastLoadTrace) < LoadTraceSeconds)
        return;
    m_lastLoadTrace = m_tickTime;
    WriteTraceText(Format("CPU: %1.2lf%%", GetProcessCpuLoad()));
    WriteTrace(Format("Memory usage: %ldMB", platform::ResidentMemory() / BytesPerMegabyte));
}
