// What ten watching clients, and one that never reads, cost a server that scans 100 channels 100 times a second.
//
//     scripts/bench remote [SECONDS]    fails when a target is missed

#include "../acquire/lateness_probe.h"
#include "../acquire/scan_tally.h"
#include "app/core/application.h"
#include "common/connector.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "platform/io/tcp_socket.h"

#include <QApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <QTimer>

#include <cstdio>

namespace {

constexpr double DefaultSeconds = 20;
constexpr double SettleSeconds = 2;
constexpr int WindowPollMilliseconds = 10;
constexpr double LongestWindowPause = 0.25;

struct Figures {
    double lateness99 = 0;
    double windowPause = 0; ///< the longest time in which the windows handled no event
};

double RunEvents(double seconds)
{
    QEventLoop loop;
    QTimer timer;
    const double start = GetPerformanceSeconds();
    double last = start;
    double longest = 0;
    timer.callOnTimeout([&] {
        const double now = GetPerformanceSeconds();
        longest = std::max(longest, now - std::exchange(last, now));
        if (now - start > seconds)
            loop.quit();
    });
    timer.start(WindowPollMilliseconds);
    loop.exec();
    return longest;
}

Figures Measure(const char* title, double seconds)
{
    RunEvents(SettleSeconds);
    LatenessProbe probe(seconds);
    std::optional<Connection<PluginHooks>> connection(std::in_place, probe);
    probe.Begin();
    Figures figures{.windowPause = RunEvents(seconds)};
    const MeasurementPause pause;
    connection.reset();
    figures.lateness99 = probe.Percentile99();
    std::printf("%-16s 99 %% of the scans within %.2f ms, the window within %.0f ms\n", title,
                figures.lateness99 * 1000, figures.windowPause * 1000);
    return figures;
}

QString FreePort()
{
    platform::TcpListener listener;
    listener.Listen("127.0.0.1", 0);
    return QString::number(listener.Port());
}

bool Compare(CProject& project, const QString& port, double seconds)
{
    const Figures alone = Measure("no client:", seconds);
    QProcess clients;
    clients.start("/usr/bin/python3", {ZELK_REMOTE_PEER, "crowd", port});
    while (clients.state() != QProcess::NotRunning && !clients.canReadLine())
        RunEvents(SettleSeconds);
    const TimeValue from = GetLocalTimeSeconds();
    const Figures crowded = Measure("eleven clients:", seconds);
    const bool watched = clients.state() == QProcess::Running;
    TheDAManager().RemoveProject(project);
    clients.closeWriteChannel();
    clients.waitForFinished();
    const ScanTally tally = CountScans(project, from);
    std::printf("%lld scans, %lld lost\n", static_cast<long long>(tally.scans), static_cast<long long>(tally.lost));

    bool allMet = true;
    for (const auto& [target, met] :
         {std::pair("the clients were served", watched),
          std::pair("no scan is lost", tally.scans > 0 && tally.lost == 0),
          std::pair("the window answers", crowded.windowPause <= LongestWindowPause),
          std::pair("scans are at most twice as late", crowded.lateness99 <= 2 * alone.lateness99)}) {
        std::printf("%-6s %s\n", met ? "met" : "MISSED", target);
        allMet &= met;
    }
    return allMet;
}

} // namespace

int main(int argc, char** argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const double seconds = argc > 1 ? QString(argv[1]).toDouble() : DefaultSeconds;
    const QTemporaryDir folder;
    const QString port = FreePort();
    QProcess::execute(QCoreApplication::applicationDirPath() + "/make-example",
                      {folder.path(), "--channels", "100", "--interval", "0.01", "--port", port});
    CZelkApp program;
    const bool started =
        seconds > 0 && program.InitInstance({"zelk", "--ini", folder.filePath("#zelk.ini")}) && GetActiveProject();
    const bool met = started && Compare(*GetActiveProject(), port, seconds);
    program.ExitInstance();
    return met ? 0 : 1;
}
