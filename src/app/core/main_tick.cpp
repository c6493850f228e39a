#include "app/core/main_tick.h"

#include "app/core/application.h"
#include "app/core/queued_commands.h"
#include "app/core/shutdown.h"
#include "app/kiosk/screen_saver.h"
#include "app/service/keep_alive.h"
#include "app/service/service_status.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/system/low_memory.h"
#include "common/system/program_state.h"
#include "common/system/system_info.h"
#include "common/time/clock.h"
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
#include "engine/project/runtime/project_jobs.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "features/scripting/script_runner.h"
#include "platform/process.h"
#include "platform/stop_signal.h"

#include <QScopedValueRollback>

#include <cmath>

namespace {

constexpr std::chrono::milliseconds TickInterval{50};
constexpr unsigned TicksPerSecond = 20;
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

MainTick::MainTick() : m_tickTime(GetLocalTimeSeconds())
{
    // Qt does not fire a timer again while its handler waits in a dialog, so each pass is an event of its own.
    QObject::connect(
        &m_timer, &QTimer::timeout, &m_timer, [this] { m_timer.isActive() ? OnTimer() : void(); },
        Qt::QueuedConnection);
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
    m_tickTime = GetLocalTimeSeconds();
    const bool fullSecond = m_tickCount++ % TicksPerSecond == 0;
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
    TheApp().Scripts().RunNextQueuedScript();
    TheCommandQueue().RunNext(m_tickTime, RunQueuedCommand);
    if (IsNormalMode())
        m_schedulers.RunGlobalSchedulers(m_tickTime);
    Connected<RemoteServer>().ZServApplyRemoteAcknowledgements();
    Connected<BatchSession>().OnMainTimer();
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
