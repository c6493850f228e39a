// Measures packing 500 MB of data into a batch file against `cp`, each until the copy is on the disk.

#include "features/batch/file/batch_packing.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>

#include <cstdio>
#include <functional>
#include <sys/resource.h>

namespace {

constexpr int Megabytes = 500;
constexpr double AllowedRatio = 2;
constexpr long AllowedGrowthKilobytes = 16 * 1024;

long PeakKilobytes()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

bool WriteData(const QString& path)
{
    platform::File file(path, platform::OpenMode::Write);
    const QByteArray megabyte(1 << 20, 'z');
    for (int written = 0; written < Megabytes; ++written) {
        if (!file.Write(megabyte))
            return false;
    }
    return file.Sync();
}

/// The best of a few rounds; negative when the work fails.
double Seconds(const QString& target, const std::function<bool()>& work)
{
    double best = 1e9;
    for (int round = 0; round < 3; ++round) {
        QElapsedTimer timer;
        timer.start();
        if (!work())
            return -1;
        best = std::min(best, static_cast<double>(timer.elapsed()) / 1000);
        QFile::remove(target);
    }
    return best;
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    const QTemporaryDir folder;
    const QString data = folder.filePath("batch.dat");
    const QString target = folder.filePath("batch.baf");
    if (!WriteData(data))
        return 1;

    const auto copy = [&] { return QProcess::execute("cp", {"--reflink=never", data, target}) == 0; };
    const double unsynced = Seconds(target, copy);
    const double synced = Seconds(target, [&] { return copy() && QProcess::execute("sync", {target}) == 0; });
    const long peakBefore = PeakKilobytes();
    const double packing = Seconds(target, [&] {
        BatchMembers members;
        BatchFileHeader header;
        platform::File file(target, platform::OpenMode::Write);
        return members.AddFile(batch_member::Data, data) && members.WriteTo(file, header) && file.Sync();
    });
    const long growth = PeakKilobytes() - peakBefore;
    std::printf("%d MB: packing %.2f s, cp and sync %.2f s (%.2f times), cp alone %.2f s; memory grew by %ld kB\n",
                Megabytes, packing, synced, packing / synced, unsynced, growth);
    return packing > 0 && packing <= AllowedRatio * synced && growth <= AllowedGrowthKilobytes ? 0 : 1;
}
