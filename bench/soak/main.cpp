// The whole program for a long time, while its windows open and close. Fails when a scan is lost, or when memory or
// descriptors still grow after the first minutes.
//
//     scripts/bench soak [MINUTES]          1,000 channels at 100 scans a second with a trend open
//     scripts/bench soak MINUTES plant      the service records from Modbus, OPC UA and S7 peers, with a script on each
//                                           scan and a database; the program and a browser watch it. For root only.

#include "acquire/scan_tally.h"
#include "app/core/application.h"
#include "common/time/clock.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "platform/process.h"
#include "support/ui/process_plant.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/main/view_closing.h"

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QPixmapCache>
#include <QTimer>

#include <malloc.h>

#include <cstdio>

namespace {

constexpr double DefaultMinutes = 10;
/// By then each window has been open several times, and the caches have filled. The history ring has its full size from
/// the start.
constexpr double SettlingSeconds = 210;
constexpr double Megabyte = 1 << 20;
/// Ten seconds of blocks may be on their way to the disk.
constexpr double MemoryTolerance = 12 * Megabyte;
/// Connections of browsers come and go.
constexpr int DescriptorTolerance = 4;
constexpr int ShowMilliseconds = 1000;
/// Other work, or a virtual computer that stands still for a moment, can keep the instruments from answering in time.
constexpr double MostPassedScans = 0.001;

constexpr CommandId Openers[] = {Cmd::TextWindow,      Cmd::BarWindow,           Cmd::SoloWindow,
                                 Cmd::TrendWindow,     Cmd::RecordedText,        Cmd::StandardTrend,
                                 Cmd::Statistics,      Cmd::AlarmWindow,         Cmd::DAManager,
                                 Cmd::ProjectAlarmLog, Cmd::DeviceConfiguration, Cmd::ProjectConfiguration,
                                 Cmd::ProgramSettings};

struct Usage {
    double memory = 0; ///< the heap; of another process, all that no file backs
    double resident = 0;
    qsizetype descriptors = 0;
};

qsizetype CountDescriptors(const QString& process)
{
    return QDir("/proc/" + process + "/fd").entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot).size();
}

Usage OwnUsage()
{
    QPixmapCache::clear(); // the style fills it slowly, up to its limit
    const struct mallinfo2 heap = mallinfo2();
    return {static_cast<double>(heap.uordblks + heap.hblkhd), static_cast<double>(platform::ResidentMemory()),
            CountDescriptors("self")};
}

Usage UsageOf(const QString& process)
{
    const QString status = QString::fromLatin1(ReadTestFile("/proc/" + process + "/status"));
    const auto bytes = [&](const QString& name) {
        return status.section(name + ':', 1).simplified().section(' ', 0, 0).toDouble() * 1024;
    };
    return {bytes("RssAnon"), bytes("VmRSS"), CountDescriptors(process)};
}

/// What a process uses over time.
struct Watched {
    const char* name;
    std::function<Usage()> ask;
    std::optional<Usage> settled = {};
    Usage last = {};

    void Look(double passed)
    {
        last = ask();
        if (!settled && passed > SettlingSeconds)
            settled = last;
        std::printf("%5.0f s: %s: memory %6.1f MB, resident %6.1f MB, %lld descriptors\n", passed, name,
                    last.memory / Megabyte, last.resident / Megabyte, last.descriptors);
    }

    bool StayedFlat() const
    {
        const Usage first = settled.value_or(last);
        std::printf("%s, since it had settled: memory %+.1f MB, descriptors %+lld\n", name,
                    (last.memory - first.memory) / Megabyte, last.descriptors - first.descriptors);
        return last.memory - first.memory < MemoryTolerance &&
               last.descriptors - first.descriptors < DescriptorTolerance;
    }
};

void RunFor(int milliseconds)
{
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

/// Opens each window, looks at it and closes it. Gives the number of windows.
int TourWindows(const std::vector<XView*>& staying)
{
    int count = 0;
    for (const CommandId opener : Openers) {
        TheCommandRegistry().Execute(opener);
        RunFor(ShowMilliseconds);
        for (const XView* view : AllViews()) {
            if (MDIFrame* frame = std::ranges::count(staying, view) == 0 ? OwnFrameOf(*view) : nullptr)
                count += frame->close();
        }
        RunFor(0);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return count;
}

/// Calls `afterTour` whenever each window has been open once. False when a process has grown.
bool Soak(double seconds, std::vector<Watched> processes, const std::function<void()>& afterTour)
{
    constexpr int StartLayoutMilliseconds = 5000;
    QTimer confirmer;
    confirmer.callOnTimeout([] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
            dialog->accept();
    });
    confirmer.start(ShowMilliseconds);
    const double start = GetPerformanceSeconds();
    RunFor(StartLayoutMilliseconds);

    const std::vector<XView*> staying = AllViews();
    int windows = 0;
    for (double passed = 0; passed < seconds;) {
        windows += TourWindows(staying);
        afterTour();
        passed = GetPerformanceSeconds() - start;
        for (Watched& process : processes)
            process.Look(passed);
        std::fflush(stdout);
    }
    std::printf("%d windows; this process took %.0f %% of a core\n", windows,
                platform::ProcessCpuSeconds() / (GetPerformanceSeconds() - start) * 100);
    return std::ranges::count_if(processes, &Watched::StayedFlat) == std::ssize(processes);
}

bool HasAllScans(CProject& project, TimeValue from)
{
    const ScanTally tally = CountScans(project, from);
    std::printf("%lld scans, %lld lost\n", static_cast<long long>(tally.scans),
                static_cast<long long>(tally.lost - tally.passed));
    if (tally.passed > 0)
        std::printf("%lld more have no value, since an instrument took two intervals or longer for the scan before; "
                    "up to %g %% are no failure\n",
                    static_cast<long long>(tally.passed), MostPassedScans * 100);
    return tally.scans > 0 && tally.lost == tally.passed &&
           static_cast<double>(tally.passed) <= MostPassedScans * static_cast<double>(tally.scans);
}

bool SoakExample(double seconds)
{
    const ExampleFolder example("0.01", {"--channels", "1000"});
    CZelkApp program;
    const bool started = program.InitInstance({"zelk", "--ini", example.keyFile});
    const std::shared_ptr<CProject> project = started ? GetActiveProject() : nullptr;
    bool passed = project != nullptr;
    if (project) {
        const TimeValue from = GetLocalTimeSeconds();
        passed = Soak(seconds, {{"program", OwnUsage}}, [] {});
        TheDAManager().RemoveProject(*project);
        passed &= HasAllScans(*project, from);
    }
    program.ExitInstance();
    return passed;
}

bool SoakPlant(double seconds)
{
    ProcessPlant plant("0.2");
    plant.Configure();
    const std::unique_ptr<ChildProcess> service = plant.StartService();
    plant.StartClient();
    plant.ExpectThatAllSeeThem();
    Browser browser;
    browser.Open(plant.PageUrl());

    const TimeValue from = GetLocalTimeSeconds();
    const QString process = QString::number(service->Process().processId());
    int level = 0;
    bool passed = Soak(seconds, {{"client", OwnUsage}, {"service", [&] { return UsageOf(process); }}}, [&] {
        plant.watched.clear();
        ++level;
        plant.Set(level, level + 0.5, level);
        plant.ExpectThatAllSeeThem();
    });
    plant.StopClient();
    passed &= service->Terminate() == 0;

    LoadStartupSettings({.arguments = {"--ini", plant.example.keyFile}});
    const EngineServices engine;
    const bool loaded = LoadBaseConfig() && LoadDeviceConfiguration();
    const std::shared_ptr<CProject> project = loaded ? OpenProjectDocument(plant.example.Path("Demo.pro")) : nullptr;
    return project && HasAllScans(*project, from) && passed && !testing::UnitTest::GetInstance()->Failed();
}

} // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    const double minutes = argc > 1 ? QByteArray(argv[1]).toDouble() : DefaultMinutes;
    InstallTestFolders();
    QDir().mkpath(TestFolder());
    const bool passed =
        QByteArray(argc > 2 ? argv[2] : "") == "plant" ? SoakPlant(minutes * 60) : SoakExample(minutes * 60);
    std::puts(passed ? "passed" : "FAILED");
    return passed ? EXIT_SUCCESS : EXIT_FAILURE;
}
