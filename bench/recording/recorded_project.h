#pragma once

// The data file that the benchmarks of reading work on.

#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/file/file_names.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"

#include <algorithm>
#include <chrono>
#include <cmath>

inline constexpr int Channels = 20;
inline constexpr int Scans = 500'000;
inline constexpr int Repeats = 7;
inline constexpr DeviceId Device{DeviceType::MODBUS, 1};
inline constexpr TimeValue Start = 1.7e9;

/// Every channel has a saw-tooth of 1000 scans.
inline std::shared_ptr<CProject> Record(const QString& path, SaveMode mode)
{
    SetDeviceIdentity(GetDevice(0), Device);
    GetDevice(0).active = true;
    SetDeviceCount(1);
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
