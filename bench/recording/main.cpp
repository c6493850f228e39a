// Measures how fast recorded data is read: 20 channels by 500,000 scans, in both save modes.

#include "devices/core/table/device_table.h"
#include "project/file/file_names.h"
#include "project/math/math_preparation.h"
#include "project/model/state/recording_state.h"
#include "project/recording/reading/recorded_data_reader.h"
#include "project/recording/writing/save_data.h"
#include "project/saving/save_manager.h"
#include "project/scan/history_buffers.h"
#include "project/scan/scan_devices.h"

#include <QTemporaryDir>

#include <algorithm>
#include <chrono>
#include <cstdio>

namespace {

constexpr int Channels = 20;
constexpr int Scans = 500'000;
constexpr int Seeks = 1000;
constexpr int Repeats = 7;
constexpr DeviceId Device{DeviceType::MODBUS, 1};
constexpr TimeValue Start = 1.7e9;

std::shared_ptr<CProject> Record(const QString& path, SaveMode mode)
{
    const auto project = MakeProject();
    project->files.path = path;
    project->settings.interval.seconds = 0.01;
    project->settings.format.saveMode = mode;
    for (int added = 0; added < Channels; ++added) {
        ChannelSettings& settings = project->channels.Append({}).settings;
        settings.deviceType = Device.type;
        settings.specifier = Device.specifier;
    }
    InitScanDevices(*project);
    InitMath(*project);
    InitScanHistory(*project);
    MakeOnlineDataPath(*project);
    MakeDataFileName(*project);
    for (int scan = 0; scan < Scans; ++scan) {
        std::uint8_t* const record = &project->recording.blocks[project->recording.usedLength];
        StoreLe(record, Start + scan * project->settings.interval.seconds);
        for (int channel = 0; channel < Channels; ++channel)
            StoreValueSlot(record + ScanRecordSlot(channel), {0, static_cast<float>(scan % 1000 + channel)});
        SaveData(*project);
    }
    SaveData(*project, {.flush = true});
    TheSaveManager().Drain();
    return project;
}

template <typename Work>
double BestMilliseconds(Work work)
{
    double best = HUGE_VAL;
    for (int repeat = 0; repeat < Repeats; ++repeat) {
        const auto began = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - began).count());
    }
    return best;
}

void Measure(const char* name, CProject& project)
{
    int scansRead = 0;
    double largest[Channels] = {};
    const double reading = BestMilliseconds([&] {
        scansRead = 0;
        for (RecordedDataReader reader(project); reader.Next(); ++scansRead) {
            for (int channel = 0; channel < Channels; ++channel)
                largest[channel] = std::max(largest[channel], reader.Value(channel).value);
        }
    });
    RecordedDataReader reader(project);
    const double seeking = BestMilliseconds([&] {
        for (int seek = 0; seek < Seeks; ++seek) {
            reader.SeekTime(Start + seek * 7919 % Scans * project.settings.interval.seconds);
            reader.Next();
        }
    });
    std::printf("%-15s %d scans (largest value %.0f) in %.1f ms, %.0f million values a second; a seek takes %.0f us\n",
                name, scansRead, *std::ranges::max_element(largest), reading, scansRead * Channels / reading / 1000,
                seeking * 1000 / Seeks);
}

} // namespace

int main()
{
    const QTemporaryDir folder;
    SetDeviceIdentity(GetDevice(0), Device);
    GetDevice(0).active = true;
    SetDeviceCount(1);
    Measure("fixed blocks", *Record(folder.filePath("Fixed.pro"), SaveMode::FixedBlocks));
    Measure("changed values", *Record(folder.filePath("Changed.pro"), SaveMode::ChangedValues));
}
