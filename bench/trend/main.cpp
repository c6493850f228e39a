// Measures the first complete picture of a recorded file, 20 channels by 500,000 noisy scans with Fast display off,
// against QCustomPlot drawing the same samples from memory; and what a live paint costs. An argument names a file for
// the picture.

#include "engine/devices/table/device_table.h"
#include "engine/project/file/file_names.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/program/settings.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/trend_picture.h"
#include "toolkit/paint/qt_geometry.h"
#include "trend/samples.h"

#include <QApplication>
#include <QTemporaryDir>

#include <cstdio>
#include <fstream>
#include <malloc.h>
#include <string>

namespace {

constexpr DeviceId Device{DeviceType::MODBUS, 1};
constexpr std::chrono::milliseconds Slice{20};

std::shared_ptr<CProject> MakePlant(const QString& path, int historyScans)
{
    ChangeSettings([&](BaseConfigInfo& settings) { settings.projects.onlineHistoryScans = historyScans; });
    const auto project = MakeProject();
    project->files.path = path;
    project->settings.interval.seconds = Interval;
    for (int channel = 0; channel < Channels; ++channel) {
        ChannelSettings& settings = project->channels.Append({}).settings;
        settings.deviceType = Device.type;
        settings.specifier = Device.specifier;
        settings.color = ToColor(QColor::fromHsv(channel * 360 / Channels, 200, 255));
    }
    InitScanDevices(*project);
    InitMath(*project);
    InitScanHistory(*project);
    return project;
}

void Record(CProject& project)
{
    constexpr int ScansPerDrain = 10'000;
    MakeOnlineDataPath(project);
    MakeDataFileName(project);
    for (int scan = 0; scan < Scans; ++scan) {
        std::uint8_t* const record = &project.recording.blocks[project.recording.usedLength];
        StoreLe(record, Start + scan * Interval);
        for (int channel = 0; channel < Channels; ++channel)
            StoreValueSlot(record + ScanRecordSlot(channel), {0, Sample(scan, channel)});
        SaveData(project);
        if (scan % ScansPerDrain == 0)
            TheSaveManager().Drain();
    }
    SaveData(project, {.flush = true});
    TheSaveManager().Drain();
}

/// As a window does it. Gives the longest time for which the window could not have answered.
double Redraw(GraphState& state, TrendPicture& picture)
{
    double longest = Milliseconds([&] {
        picture.Layout(PictureSize);
        picture.BeginRedraw();
    });
    while (state.redrawBusy)
        longest = std::max(longest, Milliseconds([&] { picture.ContinueRedraw(Slice); }));
    return longest;
}

bool ShowsSpike(const GraphState& state, const QImage& image)
{
    const GraphScreen& screen = state.screens.front();
    const XCrossMarker& curve = screen.chart.curves.front();
    const QPoint tip(TimeToPixel(state, Start + SpikeScan * Interval), ValueToPixel(screen, curve, SpikeValue));
    return ToColor(image.pixelColor(tip)) == curve.color;
}

std::optional<Cost> MeasureRecorded(CProject& project, const QString& pictureFile)
{
    bool spike = false;
    double longestSlice = 0;
    QImage image;
    ResetPeakMemory();
    const double milliseconds = BestMilliseconds([&] {
        GraphState state(project);
        InitGraphState(state);
        TrendPicture picture(state);
        longestSlice = Redraw(state, picture);
        spike = ShowsSpike(state, picture.Image());
        image = picture.Image();
    });
    const Cost cost{milliseconds, PeakMegabytes()};
    std::printf("trend, from the file:      %6.1f ms, %4.0f MB; longest slice %.0f ms; the spike is %s\n", milliseconds,
                cost.megabytes, longestSlice, spike ? "visible" : "LOST");
    if (!pictureFile.isEmpty())
        image.save(pictureFile);
    return spike ? std::optional(cost) : std::nullopt;
}

void MeasureLive(const QString& path, int history)
{
    constexpr int Paints = 2000;
    constexpr int ScansPerPaint = 5;
    const auto project = MakePlant(path, history);
    std::vector<std::uint8_t> values(Channels * ValueSlotSize);
    int scan = 0;
    const auto measure = [&](int count) {
        for (; count > 0; --count, ++scan) {
            for (int channel = 0; channel < Channels; ++channel)
                StoreValueSlot(&values[channel * ValueSlotSize], {0, Sample(scan, channel)});
            StoreScanInHistory(*project, Start + scan * Interval, {}, values);
        }
    };
    measure(history);
    GraphState state(*project);
    state.online = true;
    InitGraphState(state);
    TrendPicture picture(state);
    Redraw(state, picture);
    double total = 0;
    for (int paint = 0; paint < Paints; ++paint) {
        measure(ScansPerPaint);
        total += Milliseconds([&] { picture.PaintNewScans(); });
    }
    std::printf("live paint of %d scans after %6d: %.3f ms\n", ScansPerPaint, history, total / Paints);
}

} // namespace

void ResetPeakMemory()
{
    std::ofstream("/proc/self/clear_refs") << "5";
}

double PeakMegabytes()
{
    std::ifstream status("/proc/self/status");
    double kilobytes = 0;
    for (std::string word; status >> word;) {
        if (word == "VmHWM:")
            status >> kilobytes;
    }
    return kilobytes / 1024;
}

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    const QTemporaryDir folder;
    SetDeviceIdentity(GetDevice(0), Device);
    GetDevice(0).active = true;
    SetDeviceCount(1);

    const auto project = MakePlant(folder.filePath("Recorded.pro"), 1000);
    Record(*project);
    const std::optional<Cost> ours = MeasureRecorded(*project, QApplication::arguments().value(1));
    const std::optional<Cost> theirs = MeasureCustomPlot();
    if (theirs) {
        std::printf("QCustomPlot, from memory:  %6.1f ms, %4.0f MB\n", theirs->milliseconds, theirs->megabytes);
        // Much of that is the kernel handing out pages, above all in a busy virtual machine. This is the time without.
        mallopt(M_MMAP_MAX, 0);
        mallopt(M_TRIM_THRESHOLD, INT_MAX);
        std::printf("  into memory it has used: %6.1f ms\n", MeasureCustomPlot()->milliseconds);
    }
    for (const int history : {5'000, 500'000})
        MeasureLive(folder.filePath("Live.pro"), history);
    if (!ours || !theirs) {
        std::puts(ours ? "QCustomPlot is not installed: there is no ratio" : "the picture is wrong: there is no ratio");
        return 1;
    }
    std::printf("memory %.2f of QCustomPlot's\n", ours->megabytes / theirs->megabytes);
    std::printf("ratio %.2f\n", ours->milliseconds / theirs->milliseconds);
}
