// The whole program for a long time: 1,000 channels at 100 scans a second with a trend open, while the other windows
// open and close. Fails when a scan is lost, or when memory or descriptors grow once the history ring is full.
//
//     scripts/bench soak [MINUTES]

#include "acquire/scan_tally.h"
#include "app/core/application.h"
#include "common/time/clock.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "platform/process.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/x_view.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/main/view_closing.h"

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QPixmapCache>
#include <QProcess>
#include <QTemporaryDir>
#include <QTimer>

#include <malloc.h>

#include <cstdio>

namespace {

constexpr double DefaultMinutes = 10;
/// The ring holds 20,000 scans.
constexpr double RingFullSeconds = 210;
constexpr double Megabyte = 1 << 20;
/// Ten seconds of blocks may be on their way to the disk.
constexpr double MemoryTolerance = 12 * Megabyte;
constexpr int ShowMilliseconds = 1000;

constexpr CommandId Openers[] = {Cmd::TextWindow,      Cmd::BarWindow,           Cmd::SoloWindow,
                                 Cmd::TrendWindow,     Cmd::RecordedText,        Cmd::StandardTrend,
                                 Cmd::Statistics,      Cmd::AlarmWindow,         Cmd::DAManager,
                                 Cmd::ProjectAlarmLog, Cmd::DeviceConfiguration, Cmd::ProjectConfiguration,
                                 Cmd::ProgramSettings};

struct Usage {
    double heap = 0;
    double resident = 0;
    qsizetype descriptors = 0;
};

Usage UsageNow()
{
    QPixmapCache::clear(); // the style fills it slowly, up to its limit
    const struct mallinfo2 heap = mallinfo2();
    return {static_cast<double>(heap.uordblks + heap.hblkhd), static_cast<double>(platform::ResidentMemory()),
            QDir("/proc/self/fd").entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot).size()};
}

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

bool Soak(CProject& project, double seconds)
{
    constexpr int StartLayoutMilliseconds = 5000;
    QTimer confirmer;
    confirmer.callOnTimeout([] {
        if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
            dialog->accept();
    });
    confirmer.start(ShowMilliseconds);
    const TimeValue from = GetLocalTimeSeconds();
    const double start = GetPerformanceSeconds();
    RunFor(StartLayoutMilliseconds);

    const std::vector<XView*> staying = AllViews();
    std::optional<Usage> settled;
    Usage last;
    int windows = 0;
    for (double passed = 0; passed < seconds;) {
        windows += TourWindows(staying);
        passed = GetPerformanceSeconds() - start;
        last = UsageNow();
        if (!settled && passed > RingFullSeconds)
            settled = last;
        std::printf("%4.0f s: heap %6.1f MB, resident %6.1f MB, %lld descriptors, %d windows so far\n", passed,
                    last.heap / Megabyte, last.resident / Megabyte, last.descriptors, windows);
        std::fflush(stdout);
    }
    const double cpuShare = platform::ProcessCpuSeconds() / (GetPerformanceSeconds() - start);
    TheDAManager().RemoveProject(project);

    const ScanTally tally = CountScans(project, from);
    const Usage first = settled.value_or(last);
    std::printf("%lld scans, %lld lost, %.0f %% of a core; since the ring was full: heap %+.1f MB, descriptors %+lld\n",
                static_cast<long long>(tally.scans), static_cast<long long>(tally.lost), cpuShare * 100,
                (last.heap - first.heap) / Megabyte, last.descriptors - first.descriptors);
    return tally.scans > 0 && tally.lost == 0 && last.heap - first.heap < MemoryTolerance &&
           last.descriptors <= first.descriptors;
}

} // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    const double minutes = argc > 1 ? QByteArray(argv[1]).toDouble() : DefaultMinutes;
    const QTemporaryDir folder;
    QProcess::execute(QApplication::applicationDirPath() + "/make-example",
                      {folder.path(), "--channels", "1000", "--interval", "0.01"});

    CZelkApp program;
    const bool started = program.InitInstance({"zelk", "--ini", folder.filePath("#zelk.ini")});
    const std::shared_ptr<CProject> project = started ? GetActiveProject() : nullptr;
    const bool passed = project && Soak(*project, minutes * 60);
    program.ExitInstance();
    std::puts(passed ? "passed" : "FAILED");
    return passed ? EXIT_SUCCESS : EXIT_FAILURE;
}
