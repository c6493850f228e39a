// Measures saving and opening a project of 1,000 channels against one of 10,000.

#include "engine/devices/table/device_types.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/scan_devices.h"
#include "trend/warm_memory.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <chrono>
#include <cstdio>

namespace {

constexpr double AllowedRatio = 15;
constexpr int ChannelsPerDevice = 100;
constexpr int ChannelsPerFormula = 10;

struct Timing {
    double save = 0;
    double open = 0;
};

/// The best of a few rounds, since other work on the machine only ever slows one down. Negative when the work fails.
template <class Work>
double Milliseconds(Work work)
{
    using Clock = std::chrono::steady_clock;
    double best = 1e9;
    for (int round = 0; round < 5; ++round) {
        const auto start = Clock::now();
        if (!work())
            return -1;
        best = std::min(best, std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
    return best;
}

void AddChannels(CProject& project, int count)
{
    for (int position = 0; position < count; ++position) {
        Channel& channel = project.channels.Append({});
        ChannelSettings& settings = channel.settings;
        settings.deviceType = DeviceType::MODBUS;
        settings.specifier = 1 + position / ChannelsPerDevice;
        settings.inputName = QString::number(1 + position % ChannelsPerDevice);
        settings.uniqueId = channel.number;
        settings.tag = QStringLiteral("Temperature %1").arg(channel.number);
        settings.levels[0].enabled = true;
        if (channel.number % ChannelsPerFormula == 0) {
            settings.options.Set(ChannelOption::MathOn);
            ChangeMathString(channel, QStringLiteral("X%1*2+1").arg(channel.number));
        }
    }
    InitScanDevices(project);
}

Timing Measure(const QString& path, int channels)
{
    const auto project = MakeProject();
    SetProjectPath(*project, path);
    AddChannels(*project, channels);
    const Timing timing = {
        .save = Milliseconds([&] { return SaveProjectFile(*project) == SaveResult::Saved; }),
        .open = Milliseconds([&] { return OpenProject(*MakeProject(), path) == ProjectOpenResult::Opened; })};
    std::printf("%6d channels: save %.1f ms, open %.1f ms\n", channels, timing.save, timing.open);
    return timing;
}

} // namespace

int main(int argc, char** argv)
{
    const QCoreApplication application(argc, argv);
    const QTemporaryDir folder;
    KeepMemoryWarm();
    const Timing small = Measure(folder.filePath("Small.pro"), 1'000);
    const Timing large = Measure(folder.filePath("Large.pro"), 10'000);
    const double saveRatio = large.save / small.save;
    const double openRatio = large.open / small.open;
    std::printf("ratio: save %.1f, open %.1f (at most %.0f)\n", saveRatio, openRatio, AllowedRatio);
    const bool worked = std::min({small.save, small.open, large.save, large.open}) > 0;
    return worked && saveRatio <= AllowedRatio && openRatio <= AllowedRatio ? 0 : 1;
}
