// Measures the export of 10 million values to a CSV file against formatting them with snprintf alone.

#include "../recording/recorded_project.h"
#include "features/export/text_export.h"

#include <QFile>
#include <QTemporaryDir>

#include <cstdio>

namespace {

constexpr double AllowedRatio = 2;
constexpr long AllowedGrowthKilobytes = 16 * 1024;

long PeakKilobytes()
{
    QFile status("/proc/self/status");
    status.open(QIODevice::ReadOnly);
    const QByteArray text = status.readAll();
    return std::atol(text.constData() + text.indexOf("VmHWM:") + std::strlen("VmHWM:"));
}

void ForgetPeak()
{
    QFile references("/proc/self/clear_refs");
    references.open(QIODevice::WriteOnly);
    references.write("5");
}

std::int64_t FormatWithSnprintf()
{
    std::int64_t length = 0;
    char cell[32];
    for (int scan = 0; scan < Scans; ++scan) {
        for (int channel = 0; channel < Channels; ++channel)
            length += std::snprintf(cell, sizeof cell, "%.4f", static_cast<double>(scan % 1000 + channel));
    }
    return length;
}

} // namespace

int main()
{
    const QTemporaryDir folder;
    const auto project = Record(folder.filePath("Plant.pro"), SaveMode::FixedBlocks);
    QFile(project->files.path).open(QIODevice::WriteOnly); // Without its file a project counts as empty.
    const ExportSettings settings{.type = ExportType::Csv};
    const QString file = folder.filePath("Plant.csv");

    std::int64_t digits = 0;
    const double peer = BestMilliseconds([&] { digits = FormatWithSnprintf(); });
    ForgetPeak();
    const long before = PeakKilobytes();
    bool written = true;
    const double own =
        BestMilliseconds([&] { written &= ExportProjectData(*project, {.outputFile = file}, &settings); });
    const long growth = PeakKilobytes() - before;

    const qint64 size = QFile(file).size();
    std::printf("export of %d values (%lld MB) %.0f ms, snprintf alone %.0f ms: ratio %.2f (at most %.0f)\n",
                Scans * Channels, size >> 20, own, peer, own / peer, AllowedRatio);
    std::printf("memory grew by %ld KB (at most %ld)\n", growth, AllowedGrowthKilobytes);
    return written && size > digits ? 0 : 1;
}
