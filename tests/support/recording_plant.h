#pragma once

#include "common/time/clock.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/recording/reading/recorded_data_reader.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/scan_devices.h"
#include "features/project_editor/channel_insertion.h"
#include "features/project_editor/config_commit.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_project.h"

/// The whole engine with a meter of two inputs, and a project that is changed as the configuration window does it.
class RecordingPlant : public testing::Test {
protected:
    RecordingPlant() { Identify(meter); }

    static void Identify(ScriptedDevice& device)
    {
        device.On(DEV_CMD_GET_DEVICE_INFO, [index = device.Index()](const DriverCall& call) -> DriverAnswer {
            call.block.text = QString("Meter %1").arg(index);
            return NotHandled;
        });
    }

    /// Takes the first scan.
    void Start(CProject& started, StartOptions options = {})
    {
        InitScanDevices(started);
        ASSERT_TRUE(InitMath(started));
        ASSERT_EQ(engine.Start(started, options), StartResult::Started) << user.shown.join('\n').toStdString();
        engine.Pass();
        if (started.run.scanCount == 0)
            Scan(started, 1);
    }
    void Start() { Start(*project); }
    void Stop() { engine.Stop(*project); }

    void Scan(CProject& scanned, int count)
    {
        constexpr int PassesPerScan = 100;
        const int wanted = scanned.run.scanCount + count;
        for (int pass = 0; pass < PassesPerScan * count && scanned.run.scanCount < wanted; ++pass)
            engine.Run(0.5, 0.5);
        ASSERT_EQ(scanned.run.scanCount, wanted);
    }
    void Scan(int count) { Scan(*project, count); }

    void Flush()
    {
        if (project->IsMeasuring())
            SaveData(*project, {.flush = true});
        TheSaveManager().Drain();
    }

    bool Edit(const std::function<void(ConfigSession&)>& change)
    {
        const std::shared_ptr<ConfigSession> session = OpenConfigSession(*project);
        change(*session);
        const bool saved = CommitConfiguration(*session) == CommitResult::Saved;
        CloseConfigSession(*session);
        return saved;
    }

    bool EditSettings(const std::function<void(ProjectSettings&)>& change)
    {
        return Edit([&](ConfigSession& session) { change(session.editProject->settings); });
    }

    bool InsertMathChannelAtTop()
    {
        return Edit([](ConfigSession& session) {
            InsertChannels(session, InsertPosition::Top, {.device = {MathDeviceType, 1}});
        });
    }

    static void UseNumberedFiles(CProject& recorder)
    {
        recorder.settings.autoFile.mode = AutoFileMode::Extended;
        recorder.settings.autoFile.restart = AutoFileRestart::CreateNewFile;
    }

    /// The second input is written only when it changes.
    static void UseChangedValues(CProject& recorder)
    {
        recorder.settings.format.saveMode = SaveMode::ChangedValues;
        recorder.channels[1].settings.savingType = SavingType::DeadBand;
        recorder.channels[1].settings.savingValue = 0.5f;
    }

    static std::shared_ptr<CProject> Open(const QString& path, OpenKind kind = OpenKind::Hidden)
    {
        const auto opened = CreateProject(kind);
        EXPECT_EQ(OpenProject(*opened, path), ProjectOpenResult::Opened) << path.toStdString();
        return opened;
    }

    static constexpr double Missing = -1;

    static double NumberOf(const ComputedValue& value) { return IsStatusValid(value.status) ? value.value : Missing; }
    double Live(int number) const
    {
        const ScanChannelInfo value = project->channels.Find(number)->run.current;
        return value.IsValid() ? value.value : Missing;
    }

    static std::vector<double> ReadBack(CProject& recorder, int number)
    {
        std::vector<double> values;
        for (RecordedDataReader reader(recorder); reader.Next();)
            values.push_back(NumberOf(reader.Value(number - 1)));
        return values;
    }

    ScriptedPrompts user;
    TestEngine engine;
    ScriptedDevice& meter = engine.devices.AddScripted(2);
    std::shared_ptr<CProject> project = engine.MakeProject(meter.Index());
    const TimeValue begin = GetLocalTimeSeconds();
};
