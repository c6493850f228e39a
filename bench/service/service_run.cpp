#include "service/service_run.h"

#include "acquire/scan_tally.h"
#include "app/engine/engine_services.h"
#include "common/format.h"
#include "common/time/clock.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/process.h"

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>

#include <cstdio>
#include <ctime>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <thread>

#include <sched.h>

namespace {

/// A project of 30,000 channels is a file of 40 MB.
constexpr double StartSeconds = 300;
/// The ten-second block buffer has gone round, and the start is over.
constexpr double SettleSeconds = 12;
constexpr char StallFile[] = "/stalls.txt";

QString Beside(const char* program)
{
    return QCoreApplication::applicationDirPath() + '/' + program;
}

QByteArray Ask(const QString& program, const QStringList& arguments)
{
    ChildProcess process(program, arguments);
    process.Process().waitForFinished(-1);
    if (process.Process().exitCode() != 0)
        throw std::runtime_error(program.toStdString() + " failed");
    return process.Process().readAllStandardOutput();
}

void AddProbe(const QString& folder)
{
    QFile keys(folder + "/#zelk.ini");
    if (!keys.open(QFile::Append) || keys.write("#CUSTOMDLL:\r\n" SCAN_PROBE "\r\n") < 0)
        throw std::runtime_error("cannot write the key file");
}

double ReadLateness(const QString& folder, TimeValue from)
{
    QFile file(folder + "/lateness.txt");
    std::vector<double> lateness;
    if (file.open(QFile::ReadOnly)) {
        while (!file.atEnd()) {
            const QList<QByteArray> scan = file.readLine().split(' ');
            if (scan.value(0).toDouble() > from)
                lateness.push_back(scan.value(1).trimmed().toDouble());
        }
    }
    std::ranges::sort(lateness);
    return lateness.empty() ? 0 : lateness[lateness.size() * 99 / 100];
}

/// Notes when threads that do nothing but wake up each millisecond, at the priority of the measurement, are late. There
/// is one for each processor, since a virtual one can stand still by itself.
class StallWatch {
public:
    explicit StallWatch(const QString& folder) : m_file(folder + StallFile)
    {
        if (!m_file.open(QFile::WriteOnly))
            throw std::runtime_error("cannot write to the working folder");
        cpu_set_t processors;
        sched_getaffinity(0, sizeof processors, &processors);
        for (int processor = 0; processor < CPU_SETSIZE; ++processor) {
            if (CPU_ISSET(processor, &processors))
                m_threads.emplace_back([=, this](const std::stop_token& stop) { Watch(processor, stop); });
        }
    }

private:
    void Watch(int processor, const std::stop_token& stop)
    {
        constexpr std::chrono::milliseconds Step{1};
        constexpr double LateSeconds = 0.005;
        cpu_set_t own;
        CPU_ZERO(&own);
        CPU_SET(processor, &own);
        sched_setaffinity(0, sizeof own, &own);
        // Without it a thread that is late would only tell that the machine is busy.
        if (!platform::SetThreadPriority(platform::ThreadPriority::TimeCritical))
            return;
        while (!stop.stop_requested()) {
            const double before = GetPerformanceSeconds();
            std::this_thread::sleep_for(Step);
            const double late = GetPerformanceSeconds() - before - std::chrono::duration<double>(Step).count();
            const TimeValue now = GetLocalTimeSeconds();
            if (late > LateSeconds) {
                const std::scoped_lock lock(m_mutex);
                m_file.write(FormatBytes("%.3f %.3f\n", now - late, now));
            }
        }
    }

    QFile m_file;
    std::mutex m_mutex;
    std::vector<std::jthread> m_threads; ///< end before the rest does
};

std::vector<MachineStall> ReadStalls(const QString& folder)
{
    QFile file(folder + StallFile);
    std::vector<MachineStall> stalls;
    if (!file.open(QFile::ReadOnly))
        throw std::runtime_error("no list of stalls");
    while (!file.atEnd()) {
        const QList<QByteArray> stall = file.readLine().trimmed().split(' ');
        stalls.push_back({stall.value(0).toDouble(), stall.value(1).toDouble()});
    }
    return stalls;
}

/// The engine must live meanwhile.
std::shared_ptr<CProject> OpenExample(const QString& folder)
{
    if (!LoadBaseConfig() || !LoadDeviceConfiguration())
        throw std::runtime_error("not a working folder");
    const std::shared_ptr<CProject> project = OpenProjectDocument(folder + "/Demo.pro");
    if (!project)
        throw std::runtime_error("no project");
    return project;
}

void AwaitRecording(const QString& folder, QProcess& service)
{
    QElapsedTimer timer;
    timer.start();
    while (QFileInfo(folder + "/Demo.dat").size() == 0) {
        if (timer.elapsed() > StartSeconds * 1000 || service.waitForFinished(100))
            throw std::runtime_error("the service does not measure");
    }
}

} // namespace

double CpuSeconds(qint64 process)
{
    clockid_t clock{};
    timespec used{};
    if (clock_getcpuclockid(static_cast<pid_t>(process), &clock) != 0 || clock_gettime(clock, &used) != 0)
        throw std::runtime_error("the process has gone");
    return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9;
}

ServiceFigures RunService(const ServiceLoad& load)
{
    const QTemporaryDir folder;
    Ask(Beside("make-example"), QStringList{folder.path(), "--port", "0"} + load.example);
    if (load.probed)
        AddProbe(folder.path());

    qputenv("QT_QPA_PLATFORM", "offscreen");
    ChildProcess service(Beside("zelk"), {"--ini", folder.filePath("#zelk.ini"), "-SERVICE"});
    AwaitRecording(folder.path(), service.Process());
    const std::shared_ptr<void> company = load.company ? load.company() : nullptr;
    SleepMilliseconds(static_cast<int>(SettleSeconds * 1000));

    ServiceFigures figures;
    std::optional<StallWatch> stalls(folder.path());
    const qint64 process = service.Process().processId();
    const TimeValue from = GetLocalTimeSeconds();
    const double start = GetPerformanceSeconds();
    const double cpuBefore = CpuSeconds(process);
    SleepMilliseconds(static_cast<int>(load.seconds * 1000));
    figures.cpuShare = (CpuSeconds(process) - cpuBefore) / (GetPerformanceSeconds() - start);
    if (service.Terminate() != 0)
        throw std::runtime_error("the service did not end in order");
    stalls.reset();

    figures.lateness99 = ReadLateness(folder.path(), from);
    const QList<QByteArray> tally =
        Ask(QCoreApplication::applicationFilePath(), {"--tally", folder.path(), QString::number(from, 'f', 3)})
            .trimmed()
            .split(' ');
    figures.scans = tally.value(0).toLongLong();
    figures.lostScans = tally.value(1).toLongLong();
    figures.alarmLogged = tally.value(2).toInt() != 0;
    figures.stalledScans = tally.value(3).toLongLong();
    if (load.check)
        load.check(folder.path());
    return figures;
}

void PrintTally(const QString& folder, double from)
{
    LoadStartupSettings({.arguments = {"--ini", folder + "/#zelk.ini"}});
    const EngineServices engine;
    const std::shared_ptr<CProject> project = OpenExample(folder);
    const ScanTally tally = CountScans(*project, from, ReadStalls(folder));
    std::printf("%lld %lld %d %lld\n", static_cast<long long>(tally.scans), static_cast<long long>(tally.lost),
                GetAlarmFiles(*project).isEmpty() ? 0 : 1, static_cast<long long>(tally.stalled));
}

void PrintAgreeingRows(const QString& folder, const QStringList& rows)
{
    constexpr double Rounding = 1e-4;
    constexpr double HalfMillisecond = 0.0005;
    LoadStartupSettings({.arguments = {"--ini", folder + "/#zelk.ini"}});
    const EngineServices engine;
    const std::shared_ptr<CProject> project = OpenExample(folder);
    RecordedDataReader reader(*project, {.evaluate = false});
    int agreeing = 0;
    bool more = reader.Next();
    for (const QString& row : rows) {
        double sum = 0;
        int scans = 0;
        const TimeValue end = row.section('|', 0, 0).toDouble() + RuntimeZoneOffset + HalfMillisecond;
        for (; more && reader.Time() < end; more = reader.Next()) {
            if (!IsStatusValid(reader.Value(0).status))
                continue;
            sum += reader.Value(0).value;
            ++scans;
        }
        const double logged = row.section('|', 1, 1).toDouble();
        if (&row == &rows.front())
            continue;
        if (scans > 0 && std::abs(sum / scans - logged) < Rounding)
            ++agreeing;
        else
            std::fprintf(stderr, "%s: the mean of %d recorded scans is %f\n", qPrintable(row), scans, sum / scans);
    }
    std::printf("%d\n", agreeing);
}
