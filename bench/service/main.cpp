// What `zelk -SERVICE` costs as a process of its own with its default settings, beside a peer that does as much.
//
//     scripts/bench service [SECONDS] [ROW...]    fails when a target is missed
//
// The rows are values, idle, many, modbus, slow, watched and company. A ratio is the median of three turns.

#include "service/modbus_plant.h"
#include "service/service_run.h"

#include "common/time/clock.h"
#include "features/web/pages/image_names.h"
#include "platform/io/tcp_socket.h"
#include "support/peers.h"
#include "support/sql_server.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <stdexcept>

namespace {

constexpr double DefaultSeconds = 10;
constexpr double LatenessLimit = 0.002;
constexpr int Turns = 3;

bool allMet = true;

void Check(const QString& target, bool met)
{
    std::printf("%-6s %s\n", met ? "met" : "MISSED", qPrintable(target));
    std::fflush(stdout);
    allMet &= met;
}

void Print(const char* title, const ServiceFigures& figures)
{
    std::printf("  %-34s %6.2f %% of a core, %lld scans, %lld lost", title, figures.cpuShare * 100,
                static_cast<long long>(figures.scans), static_cast<long long>(figures.lostScans));
    if (figures.stalledScans > 0)
        std::printf(", %lld more while the machine stalled", static_cast<long long>(figures.stalledScans));
    if (figures.lateness99 > 0)
        std::printf(", 99 %% within %.2f ms", figures.lateness99 * 1000);
    std::printf("\n");
    std::fflush(stdout);
}

void PrintPeer(const char* title, double share)
{
    std::printf("  %-34s %6.2f %% of a core\n", title, share * 100);
    std::fflush(stdout);
}

double Median(std::array<double, Turns> values)
{
    std::ranges::sort(values);
    return values[Turns / 2];
}

double ChildrenCpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_CHILDREN, &usage);
    const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

double MeasureSigrok(double seconds)
{
    const QTemporaryDir folder;
    const double cpuBefore = ChildrenCpuSeconds();
    QElapsedTimer timer;
    timer.start();
    {
        ChildProcess sigrok("sigrok-cli", {"-d", "demo:logic_channels=0:analog_channels=1000", "--config",
                                           "samplerate=100", "-O", "csv", "-o", folder.filePath("log.csv"), "--time",
                                           QString::number(qRound(seconds * 1000))});
        sigrok.Process().waitForFinished(-1);
    }
    return (ChildrenCpuSeconds() - cpuBefore) / (static_cast<double>(timer.elapsed()) / 1000);
}

/// Nothing but the sleep that a loop of one millisecond makes.
void SleepLoop(double seconds)
{
    for (const double end = GetPerformanceSeconds() + seconds; GetPerformanceSeconds() < end;)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

double MeasureSleepLoop(double seconds)
{
    ChildProcess loop(QCoreApplication::applicationFilePath(), {"--sleep", QString::number(seconds + 2)});
    SleepMilliseconds(1000);
    const double start = GetPerformanceSeconds();
    const double before = CpuSeconds(loop.Process().processId());
    SleepMilliseconds(static_cast<int>(seconds * 1000));
    return (CpuSeconds(loop.Process().processId()) - before) / (GetPerformanceSeconds() - start);
}

void CompareValues(double seconds)
{
    std::array<double, Turns> ratios{};
    bool complete = true;
    for (double& ratio : ratios) {
        const ServiceFigures service =
            RunService({{"--devices", "10", "--channels", "100", "--interval", "0.01"}, seconds});
        Print("10 x 100 channels, 100 scans/s", service);
        const double sigrok = MeasureSigrok(seconds);
        PrintPeer("sigrok-cli, as many values", sigrok);
        ratio = service.cpuShare / sigrok;
        complete &= service.scans > 0 && service.lostScans == 0 && service.alarmLogged;
    }
    Check(QString("values: %1 of sigrok-cli's CPU time (0.20)").arg(Median(ratios), 0, 'f', 3), Median(ratios) <= 0.2);
    Check("values: no scan is lost, and alarms are logged", complete);
}

void CompareIdle(double seconds)
{
    std::array<double, Turns> ratios{};
    std::array<double, Turns> lateness{};
    for (int turn = 0; turn < Turns; ++turn) {
        const ServiceFigures service = RunService({{"--interval", "1"}, seconds, true});
        Print("10 channels, 1 scan/s", service);
        const double loop = MeasureSleepLoop(seconds);
        PrintPeer("a bare loop of 1 ms sleeps", loop);
        ratios[turn] = service.cpuShare / loop;
        lateness[turn] = service.lateness99;
    }
    Check(QString("idle: %1 of a bare sleep loop (0.25)").arg(Median(ratios), 0, 'f', 3), Median(ratios) <= 0.25);
    Check(QString("idle: scans start within %1 ms (2)").arg(Median(lateness) * 1000, 0, 'f', 2),
          Median(lateness) <= LatenessLimit);
}

void CompareMany(double seconds)
{
    std::array<double, Turns> ratios{};
    std::array<double, Turns> sameRateRatios{};
    bool complete = true;
    for (int turn = 0; turn < Turns; ++turn) {
        const ServiceFigures few = RunService({{"--channels", "1000", "--interval", "0.01"}, seconds});
        Print("1,000 channels, 100 scans/s", few);
        const ServiceFigures slow = RunService({{"--channels", "1000", "--interval", "0.1"}, seconds});
        Print("1,000 channels, 10 scans/s", slow);
        const ServiceFigures many =
            RunService({{"--devices", "30", "--channels", "1000", "--interval", "0.1"}, seconds});
        Print("30,000 channels, 10 scans/s", many);
        constexpr int TimesTheValues = 3;
        constexpr int TimesTheChannels = 30;
        ratios[turn] = many.cpuShare / TimesTheValues / few.cpuShare;
        sameRateRatios[turn] = many.cpuShare / TimesTheChannels / slow.cpuShare;
        complete &= few.scans > 0 && many.scans > 0 && few.lostScans + many.lostScans == 0;
    }
    Check(QString("many: %1 of the cost per value of 1,000 channels (1.0)").arg(Median(sameRateRatios), 0, 'f', 2),
          Median(sameRateRatios) <= 1);
    Check(QString("many: %1 of that cost at ten times the rate (1.5)").arg(Median(ratios), 0, 'f', 2),
          Median(ratios) <= 1.5);
    Check("many: no scan is lost", complete);
}

void MeasureModbus(double seconds)
{
    constexpr int Devices = 200;
    const ModbusPlant plant(Devices);
    const ServiceFigures service = RunService({{"--devices", QString::number(Devices), "--channels", "10", "--interval",
                                                "0.1", "--modbus", QString::number(plant.FirstPort()), "--own-ports"},
                                               seconds});
    Print("200 Modbus TCP devices, 10 scans/s", service);
    Check("modbus: no scan is lost", service.scans > 0 && service.lostScans == 0);
}

/// What the load costs beside the same number of channels that nobody waits for or watches.
void CompareWithPlain(const QString& row, const char* title, const ServiceLoad& load)
{
    std::array<double, Turns> ratios{};
    std::array<double, Turns> lateness{};
    bool complete = true;
    for (int turn = 0; turn < Turns; ++turn) {
        const ServiceFigures plain = RunService({{"--channels", "1000", "--interval", "0.01"}, load.seconds, true});
        Print("1,000 channels, 100 scans/s", plain);
        const ServiceFigures loaded = RunService(load);
        Print(title, loaded);
        ratios[turn] = loaded.cpuShare / plain.cpuShare;
        lateness[turn] = loaded.lateness99 / plain.lateness99;
        complete &= loaded.scans > 0 && loaded.lostScans == 0;
    }
    Check(QString("%1: %2 of the plain service's CPU time (2.5)").arg(row).arg(Median(ratios), 0, 'f', 2),
          Median(ratios) <= 2.5);
    Check(QString("%1: scans start %2 times as late (2)").arg(row).arg(Median(lateness), 0, 'f', 2),
          Median(lateness) <= 2);
    Check(row + ": no scan is lost", complete);
}

void MeasureSlowDevices(double seconds)
{
    constexpr int Devices = 50;
    const ModbusPlant plant(Devices, std::chrono::milliseconds(60));
    CompareWithPlain("slow", "50 Modbus devices, 60 ms each",
                     {{"--devices", QString::number(Devices), "--channels", "20", "--interval", "0.1", "--modbus",
                       QString::number(plant.FirstPort()), "--own-ports"},
                      seconds,
                      true});
}

void MeasureWatched(double seconds)
{
    const int port = TcpPeer().Port();
    const auto join = [port]() -> std::shared_ptr<void> {
        const QString peer = QCoreApplication::applicationDirPath() + "/remote_peer.py";
        return std::make_shared<ChildProcess>(ChildProcess::Python,
                                              QStringList{peer, "desktop", QString::number(port)});
    };
    CompareWithPlain(
        "watched", "the same, watched by a desktop",
        {{"--channels", "1000", "--interval", "0.01", "--port", QString::number(port)}, seconds, true, join});
}

/// As the sample page does.
void Browse(const std::stop_token& stop, int port)
{
    constexpr std::chrono::milliseconds Patience{10000};
    const QByteArray picture = MakeImageSource(MakeImageName("$TREND;;60;1-4;2", 860, 380)).toUtf8();
    while (!stop.stop_requested()) {
        const auto next = std::chrono::steady_clock::now() + std::chrono::seconds(1);
        for (const QByteArray& request :
             {QByteArray("POST /$PROJECTDATA.TXT HTTP/1.1\r\nContent-Length: 12\r\n\r\n-2,-1,0-100\n"),
              "GET /" + picture + " HTTP/1.1\r\n\r\n"}) {
            platform::TcpSocket socket;
            socket.Create();
            socket.BeginConnect("127.0.0.1", port);
            socket.WaitConnected(Patience);
            socket.Write(request, Patience);
            std::array<std::uint8_t, 16384> buffer;
            while (socket.Read(buffer, Patience).value_or(0) > 0) {
            }
        }
        std::this_thread::sleep_until(next);
    }
}

/// Whether the means that were logged are those of the recorded data.
bool HasLoggedValues(const SqlServer& database, const QString& folder)
{
    const QStringList rows =
        database.Ask("select extract(epoch from scantime), c1 from zelk_demo where c1 is not null order by scantime");
    ChildProcess comparison(QCoreApplication::applicationFilePath(), QStringList{"--rows", folder} + rows);
    return rows.size() > 1 && comparison.ReadLine().toInt() == rows.size() - 1;
}

void CompareCompany(double seconds)
{
    const QStringList load{"--channels", "100", "--interval", "0.01"};
    const SqlServer database(SqlServer::PostgreSql);
    const QTemporaryDir folder;
    QFile script(folder.filePath("scan.zbs"));
    if (!script.open(QFile::WriteOnly) || script.write("SetGlobalVariable \"last\", GetOnlineData(1)\r\n") < 0)
        throw std::runtime_error("cannot write the script");
    script.close();

    std::array<double, Turns> ratios{};
    bool complete = true;
    bool logged = true;
    for (double& ratio : ratios) {
        const ServiceFigures alone = RunService({load, seconds, true});
        Print("100 channels, 100 scans/s", alone);

        const int webPort = TcpPeer().Port();
        const int remotePort = TcpPeer().Port();
        const auto join = [&]() -> std::shared_ptr<void> {
            struct Company {
                ChildProcess clients;
                std::vector<std::jthread> browsers;
            };
            const QString peer = QCoreApplication::applicationDirPath() + "/remote_peer.py";
            const std::shared_ptr<Company> company(
                new Company{{ChildProcess::Python, {peer, "crowd", QString::number(remotePort)}}, {}});
            for (int count = 0; count < 5; ++count)
                company->browsers.emplace_back(Browse, webPort);
            return company;
        };
        const ServiceFigures crowded = RunService(
            {load + QStringList{"--web", QString::number(webPort), "--port", QString::number(remotePort),
                                "--scan-script", script.fileName(), "--sql", database.ConnectionString()},
             seconds, true, join, [&](const QString& working) { logged &= HasLoggedValues(database, working); }});
        database.Ask("drop table zelk_demo");
        Print("with web, SQL, script and clients", crowded);
        ratio = crowded.lateness99 / alone.lateness99;
        complete &= crowded.scans > 0 && crowded.lostScans == 0;
    }
    Check(QString("company: scans start %1 times as late (2)").arg(Median(ratios), 0, 'f', 2), Median(ratios) <= 2);
    Check("company: no scan is lost", complete);
    Check("company: the database has the recorded values", logged);
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    QStringList arguments = QCoreApplication::arguments().mid(1);
    try {
        if (arguments.value(0) == "--tally") {
            PrintTally(arguments.value(1), arguments.value(2).toDouble());
            return 0;
        }
        if (arguments.value(0) == "--rows") {
            PrintAgreeingRows(arguments.value(1), arguments.mid(2));
            return 0;
        }
        if (arguments.value(0) == "--sleep") {
            SleepLoop(arguments.value(1).toDouble());
            return 0;
        }
        const double seconds = arguments.value(0).toDouble() > 0 ? arguments.takeFirst().toDouble() : DefaultSeconds;
        const std::pair<const char*, void (*)(double)> rows[] = {
            {"values", CompareValues},  {"idle", CompareIdle},        {"many", CompareMany},
            {"modbus", MeasureModbus},  {"slow", MeasureSlowDevices}, {"watched", MeasureWatched},
            {"company", CompareCompany}};
        for (const auto& [name, measure] : rows) {
            if (arguments.isEmpty() || arguments.contains(name))
                measure(seconds);
        }
        return allMet ? 0 : 1;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "bench-service: %s\n", error.what());
        return 1;
    }
}
