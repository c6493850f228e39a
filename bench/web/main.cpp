// What twenty browsers that poll values and pictures every second do to a measurement of 100 scans a second.
//
//     scripts/bench web [SECONDS]    without and with them; fails when a scan is lost or scans start twice as late
//
// Each of the two runs settles for 12 seconds before it measures.

#include "acquire/example_run.h"
#include "common/time/clock.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/web/paint/page_images.h"
#include "features/web/web_server.h"
#include "toolkit/paint/shared_fonts.h"

#include <QEventLoop>
#include <QGuiApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <QTimer>

#include <cstdio>

namespace {

constexpr double DefaultSeconds = 10;
constexpr int Browsers = 20;
constexpr std::chrono::milliseconds Patience{10000};

std::atomic<int> answers = 0;

void Fetch(int port, const QByteArray& request)
{
    platform::TcpSocket socket;
    socket.Create();
    socket.BeginConnect("127.0.0.1", port);
    socket.WaitConnected(Patience);
    socket.Write(request, Patience);
    std::array<std::uint8_t, 16384> buffer;
    if (socket.Read(buffer, Patience).value_or(0) > 0)
        answers += QByteArrayView(buffer).startsWith("HTTP/1.1 200");
    while (socket.Read(buffer, Patience).value_or(0) > 0) {
    }
}

/// As the sample page does.
void Poll(const std::stop_token& stop, int port)
{
    while (!stop.stop_requested()) {
        const auto next = std::chrono::steady_clock::now() + std::chrono::seconds(1);
        Fetch(port, "POST /$PROJECTDATA.TXT HTTP/1.1\r\nContent-Length: 12\r\n\r\n-2,-1,0-100\n");
        for (const QString& name : {MakeImageName("$TREND;;60;1-4;2", 860, 380), MakeImageName("$ANALOG;;1", 240, 240),
                                    MakeImageName("$BAR;;1", 110, 240)})
            Fetch(port, "GET /" + MakeImageSource(name).toUtf8() + " HTTP/1.1\r\n\r\n");
        std::this_thread::sleep_until(next);
    }
}

void RunWith(int browserCount, const QString& folder, double seconds)
{
    std::vector<std::jthread> browsers;
    WebServer server(PaintPageImage);
    const RunFigures figures = RunExample(folder, seconds, [&](int milliseconds) {
        if (server.Listener().State() == WS_STATE_STOPPED) {
            ChangeStartupSettings([](StartupSettings& settings) { settings.publicListenAddress = "127.0.0.1"; });
            ChangeSettings([](BaseConfigInfo& settings) { settings.web = {.active = true, .port = 0}; });
            server.StartWebServer();
            while (std::ssize(browsers) < browserCount)
                browsers.emplace_back(Poll, server.Listener().Port());
        }
        QEventLoop loop;
        QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
        loop.exec();
    });
    std::ranges::for_each(browsers, &std::jthread::request_stop);
    std::printf("%s %d\n", qPrintable(figures.ToLine()), answers.load());
}

RunFigures Measure(int browserCount, double seconds)
{
    const QTemporaryDir folder;
    QProcess::execute(QCoreApplication::applicationDirPath() + "/make-example",
                      {folder.path(), "--channels", "100", "--interval", "0.01"});
    QProcess run;
    run.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    run.start(QCoreApplication::applicationFilePath(),
              {"--run", QString::number(browserCount), folder.path(), QString::number(seconds)});
    run.waitForFinished(-1);
    const QString line = run.readAllStandardOutput().trimmed();
    const RunFigures figures = RunFigures::FromLine(line);
    std::printf("%2d browsers: %5.1f %% of a core, %lld scans, %lld lost, 99 %% within %.2f ms, %s answers\n",
                browserCount, figures.cpuShare * 100, static_cast<long long>(figures.scans),
                static_cast<long long>(figures.lostScans), figures.lateness99 * 1000,
                qPrintable(line.section(' ', -1)));
    std::fflush(stdout);
    return figures;
}

} // namespace

int main(int argc, char** argv)
{
    const QGuiApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    if (arguments.size() == 5 && arguments[1] == "--run") {
        ApplyStartUpLook(true);
        RunWith(arguments[2].toInt(), arguments[3], arguments[4].toDouble());
        return 0;
    }
    const double seconds = arguments.size() > 1 ? arguments[1].toDouble() : DefaultSeconds;
    const RunFigures alone = Measure(0, seconds);
    const RunFigures polled = Measure(Browsers, seconds);
    return polled.scans > 0 && polled.lostScans == 0 && polled.lateness99 <= 2 * alone.lateness99 ? 0 : 1;
}
