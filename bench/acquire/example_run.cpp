#include "acquire/example_run.h"

#include "acquire/lateness_probe.h"
#include "acquire/scan_tally.h"
#include "app/engine/engine_services.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/project_jobs.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/process.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace {

constexpr int TickMilliseconds = 50;
/// Shorter than the usual 20,000, so that the rings and the ten-second block buffer have gone round while it settles.
constexpr int HistoryScans = 100;
constexpr double SettleSeconds = 12;

void Tick(double seconds, const std::function<void(int)>& betweenTicks)
{
    for (const double end = GetPerformanceSeconds() + seconds; GetPerformanceSeconds() < end;) {
        RunProjectTick();
        betweenTicks ? betweenTicks(TickMilliseconds) : SleepMilliseconds(TickMilliseconds);
    }
}

std::shared_ptr<CProject> StartProject()
{
    TheDAManager().ResumeRunningProjects();
    TheDAManager().AutoStartProjectList();
    const auto running = TheEngine().RunningProjects();
    if (running->empty())
        throw std::runtime_error("the project did not start");
    return running->front();
}

} // namespace

QString RunFigures::ToLine() const
{
    return Format("%f %d %d %f %f %d", cpuShare, static_cast<int>(scans), static_cast<int>(lostScans), lateness99,
                  memoryGrowth, alarmLogged ? 1 : 0);
}

RunFigures RunFigures::FromLine(const QString& line)
{
    const QStringList fields = line.trimmed().split(' ');
    const auto number = [&fields](int index) { return fields.value(index).toDouble(); };
    return {number(0), std::llround(number(1)), std::llround(number(2)), number(3), number(4), number(5) != 0};
}

RunFigures RunExample(const QString& folder, double seconds, const std::function<void(int)>& betweenTicks)
{
    LoadStartupSettings({.arguments = {"--ini", folder + "/#zelk.ini"}});
    SetServiceMode(true);
    LatenessProbe probe(seconds);
    const Connection<PluginHooks> connection(probe);
    EngineServices engine;
    if (!LoadBaseConfig() || !LoadDeviceConfiguration())
        throw std::runtime_error("not a working folder");
    ChangeSettings([](BaseConfigInfo& settings) { settings.projects.onlineHistoryScans = HistoryScans; });
    engine.Start();
    const std::shared_ptr<CProject> project = StartProject();
    Tick(SettleSeconds, betweenTicks);

    RunFigures figures;
    const TimeValue from = GetLocalTimeSeconds();
    const double start = GetPerformanceSeconds();
    const double cpuBefore = platform::ProcessCpuSeconds();
    const auto memoryBefore = static_cast<double>(platform::ResidentMemory());
    probe.Begin();
    Tick(seconds, betweenTicks);
    figures.cpuShare = (platform::ProcessCpuSeconds() - cpuBefore) / (GetPerformanceSeconds() - start);
    figures.memoryGrowth = static_cast<double>(platform::ResidentMemory()) - memoryBefore;

    if (!engine.Stop())
        throw std::runtime_error("not all data were written");
    figures.lateness99 = probe.Percentile99();
    figures.alarmLogged = !GetAlarmFiles(*project).isEmpty();
    const ScanTally tally = CountScans(*project, from);
    figures.scans = tally.scans;
    figures.lostScans = tally.lost;
    return figures;
}
