// What it costs to measure, check and record 100,000 values a second, beside sigrok-cli logging as many.
//
//     scripts/bench acquire [SECONDS]           both loads and the comparison; fails when a target is missed
//     scripts/bench acquire --run DIR SECONDS   one folder of make-example, on the engine alone

#include "acquire/example_run.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QTemporaryDir>

#include <sys/resource.h>

#include <cstdio>
#include <stdexcept>

namespace {

constexpr double DefaultSeconds = 30;
constexpr double LatenessLimit = 0.002;
constexpr double Megabyte = 1 << 20;
/// Two hand-overs of blocks may be on their way to the disk when the memory is read.
constexpr double MemoryTolerance = 12 * Megabyte;

struct Load {
    int devices;
    int channels; ///< of each
    int scansPerSecond;
};

constexpr Load OneDevice{1, 1000, 100};
constexpr Load ManyDevices{500, 20, 10};

QString RunToEnd(const QString& program, const QStringList& arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    process.start(program, arguments);
    if (!process.waitForFinished(-1) || process.exitStatus() != QProcess::NormalExit || process.exitCode() != 0)
        throw std::runtime_error(program.toStdString() + " failed");
    return process.readAllStandardOutput();
}

RunFigures Measure(const Load& load, double seconds)
{
    const QTemporaryDir folder;
    RunToEnd(QCoreApplication::applicationDirPath() + "/make-example",
             {folder.path(), "--devices", QString::number(load.devices), "--channels", QString::number(load.channels),
              "--interval", QString::number(1.0 / load.scansPerSecond)});
    const RunFigures figures = RunFigures::FromLine(
        RunToEnd(QCoreApplication::applicationFilePath(), {"--run", folder.path(), QString::number(seconds)}));
    std::printf("%3d x %4d channels, %3d scans/s: %5.1f %% of a core, %lld scans, %lld lost, 99 %% within %.2f ms, "
                "memory %+.1f MB\n",
                load.devices, load.channels, load.scansPerSecond, figures.cpuShare * 100,
                static_cast<long long>(figures.scans), static_cast<long long>(figures.lostScans),
                figures.lateness99 * 1000, figures.memoryGrowth / Megabyte);
    return figures;
}

double ChildrenCpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage);
    const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

double MeasureSigrok(const Load& load, double seconds)
{
    const QTemporaryDir folder;
    const double cpuBefore = ChildrenCpuSeconds();
    QElapsedTimer timer;
    timer.start();
    RunToEnd("sigrok-cli", {"-d", QString("demo:logic_channels=0:analog_channels=%1").arg(load.channels), "--config",
                            QString("samplerate=%1").arg(load.scansPerSecond), "-O", "csv", "-o",
                            folder.filePath("log.csv"), "--time", QString::number(qRound(seconds * 1000))});
    const double share = (ChildrenCpuSeconds() - cpuBefore) / (static_cast<double>(timer.elapsed()) / 1000);
    std::printf("sigrok-cli, as many values:        %5.1f %% of a core\n", share * 100);
    return share;
}

bool Compare(double seconds)
{
    const RunFigures one = Measure(OneDevice, seconds);
    const RunFigures many = Measure(ManyDevices, seconds);
    const double sigrok = MeasureSigrok(OneDevice, seconds);

    bool allMet = true;
    const auto check = [&allMet](const char* target, bool met) {
        std::printf("%-6s %s\n", met ? "met" : "MISSED", target);
        allMet &= met;
    };
    check("both record and log alarms", one.scans > 0 && many.scans > 0 && one.alarmLogged && many.alarmLogged);
    check("no scan is lost", one.lostScans == 0 && many.lostScans == 0);
    check("at most a third of the CPU time of sigrok-cli", one.cpuShare <= sigrok / 3);
    check("99 % of the scans start within 2 ms", one.lateness99 <= LatenessLimit);
    check("500 devices cost at most twice as much per value", many.cpuShare <= 2 * one.cpuShare);
    check("memory is flat", one.memoryGrowth <= MemoryTolerance && many.memoryGrowth <= MemoryTolerance);
    return allMet;
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments().mid(1);
    const bool single = arguments.value(0) == "--run";
    const double seconds = arguments.isEmpty() ? DefaultSeconds : arguments.value(single ? 2 : 0).toDouble();
    if (!(seconds > 0)) {
        std::fputs("usage: bench-acquire [SECONDS] | --run DIR SECONDS\n", stderr);
        return 2;
    }
    try {
        if (!single)
            return Compare(seconds) ? 0 : 1;
        std::puts(qPrintable(RunExample(arguments[1], seconds).ToLine()));
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "bench-acquire: %s\n", error.what());
        return 1;
    }
}
