#pragma once

// The recorded project that the trend benchmarks open, and the program that opens it.

#include "app/core/application.h"
#include "common/files/file_content.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/recording_state.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/scan/scan_devices.h"
#include "toolkit/paint/qt_geometry.h"
#include "trend/samples.h"

#include <QApplication>
#include <QTemporaryDir>
#include <QTimer>

inline constexpr DeviceId Device{DeviceType::MODBUS, 1};

inline std::shared_ptr<CProject> MakePlant(const QString& path, SaveMode mode = SaveMode::FixedBlocks)
{
    const auto project = MakeProject();
    SetProjectPath(*project, path);
    project->settings.format.saveMode = mode;
    project->settings.interval.seconds = Interval;
    for (int channel = 0; channel < Channels; ++channel) {
        ChannelSettings& settings = project->channels.Append({}).settings;
        settings.deviceType = Device.type;
        settings.specifier = Device.specifier;
        settings.uniqueId = channel + 1;
        settings.color = ToColor(QColor::fromHsv(channel * 360 / Channels, 200, 255));
    }
    InitScanDevices(*project);
    InitMath(*project);
    InitScanHistory(*project);
    return project;
}

/// Whether a sensor fails at a scan.
using Fails = bool (*)(int scan, int channel);

inline bool NeverFails(int, int)
{
    return false;
}

inline void Record(CProject& project, Fails fails = NeverFails)
{
    constexpr int ScansPerDrain = 10'000;
    MakeOnlineDataPath(project);
    MakeDataFileName(project);
    for (int scan = 0; scan < Scans; ++scan) {
        std::uint8_t* const record = &project.recording.blocks[project.recording.usedLength];
        StoreLe(record, Start + scan * Interval);
        for (int channel = 0; channel < Channels; ++channel)
            StoreValueSlot(record + ScanRecordSlot(channel), fails(scan, channel)
                                                                 ? ScanChannelInfo::WithStatus(ValueStatus::NoData)
                                                                 : ScanChannelInfo{0, Sample(scan, channel)});
        SaveData(project);
        if (scan % ScansPerDrain == 0)
            TheSaveManager().Drain();
    }
    SaveData(project, {.flush = true});
    TheSaveManager().Drain();
}

/// The whole program in a folder of its own, without projects.
class EmptyProgram {
public:
    EmptyProgram()
    {
        QApplication::setQuitOnLastWindowClosed(false);
        const QString keyFile = folder.filePath("#zelk.ini");
        WriteWholeFile(keyFile, "#WORKDIR:\r\n" + folder.filePath("work").toUtf8() + "\r\n");
        started = m_program.InitInstance({"zelk", "--ini", keyFile});
        // The first start has a message for the user.
        QTimer::singleShot(0, [] {
            if (QWidget* const message = QApplication::activeModalWidget())
                message->close();
        });
        QCoreApplication::processEvents();
        SetDeviceIdentity(GetDevice(0), Device);
        GetDevice(0).active = true;
        SetDeviceCount(1);
    }
    ~EmptyProgram() { m_program.ExitInstance(); }
    EmptyProgram(const EmptyProgram&) = delete;
    EmptyProgram& operator=(const EmptyProgram&) = delete;

    /// Gives the path of its project file.
    QString RecordPlant(const QString& name = "Recorded", SaveMode mode = SaveMode::FixedBlocks,
                        Fails fails = NeverFails) const
    {
        const QString projectFile = folder.filePath(name + ".pro");
        const auto project = MakePlant(projectFile, mode);
        SaveProjectFile(*project);
        Record(*project, fails);
        return projectFile;
    }

    const QTemporaryDir folder;
    bool started = false;

private:
    CZelkApp m_program;
};
