#include "service/service_run.h"

#include "acquire/scan_tally.h"
#include "app/engine/engine_services.h"
#include "common/time/clock.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/startup/startup_settings.h"

#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>

#include <cstdio>
#include <ctime>
#include <stdexcept>

namespace {

/// A project of 30,000 channels is a file of 40 MB.
constexpr double StartSeconds = 300;
/// The ten-second block buffer has gone round, and the start is over.
constexpr double SettleSeconds = 12;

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
    const qint64 process = service.Process().processId();
    const TimeValue from = GetLocalTimeSeconds();
    const double start = GetPerformanceSeconds();
    const double cpuBefore = CpuSeconds(process);
    SleepMilliseconds(static_cast<int>(load.seconds * 1000));
    figures.cpuShare = (CpuSeconds(process) - cpuBefore) / (GetPerformanceSeconds() - start);
    if (service.Terminate() != 0)
        throw std::runtime_error("the service did not end in order");

    figures.lateness99 = ReadLateness(folder.path(), from);
    const QList<QByteArray> tally =
        Ask(QCoreApplication::applicationFilePath(), {"--tally", folder.path(), QString::number(from, 'f', 3)})
            .trimmed()
            .split(' ');
    figures.scans = tally.value(0).toLongLong();
    figures.lostScans = tally.value(1).toLongLong();
    figures.alarmLogged = tally.value(2).toInt() != 0;
    return figures;
}

void PrintTally(const QString& folder, double from)
{
    LoadStartupSettings({.arguments = {"--ini", folder + "/#zelk.ini"}});
    const EngineServices engine;
    if (!LoadBaseConfig() || !LoadDeviceConfiguration())
        throw std::runtime_error("not a working folder");
    const std::shared_ptr<CProject> project = OpenProjectDocument(folder + "/Demo.pro");
    if (!project)
        throw std::runtime_error("no project");
    const ScanTally tally = CountScans(*project, from);
    std::printf("%lld %lld %d\n", static_cast<long long>(tally.scans), static_cast<long long>(tally.lost),
                GetAlarmFiles(*project).isEmpty() ? 0 : 1);
}
