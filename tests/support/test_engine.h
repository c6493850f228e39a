#pragma once

// The whole engine without its threads: the test makes every pass, on a clock that it sets.
//
//     TestEngine engine;
//     ScriptedDevice& meter = engine.devices.AddScripted(2);
//     const auto project = engine.MakeProject(meter.Index());
//     engine.Start(*project);
//     engine.Run(10);
//     engine.Stop(*project);

#include "app/engine/engine_services.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/start_options.h"
#include "support/test_clock.h"
#include "support/test_devices.h"

#include <memory>
#include <vector>

/// Makes the test's folder the program's working folder.
void UseTestFolderForProgram();

/// A document that is stored as `name`.pro in the test's folder and scans every second, with a channel for each input
/// of the device.
std::shared_ptr<CProject> MakeDeviceProject(int deviceIndex, const QString& name = "Plant");
/// Appends a channel for each input of another device.
void AddDeviceChannels(CProject& project, int deviceIndex);

/// Starts the project as the Start command does.
StartResult StartTestProject(CProject& project, StartOptions options = {});

class TestEngine {
public:
    TestEngine();
    /// Stops what still runs and drops all documents.
    ~TestEngine();

    std::shared_ptr<CProject> MakeProject(int deviceIndex, const QString& name = "Plant")
    {
        return MakeDeviceProject(deviceIndex, name);
    }
    StartResult Start(CProject& project, StartOptions options = {}) { return StartTestProject(project, options); }
    /// As the Stop command does. All is on the disk afterwards.
    void Stop(CProject& project);

    /// One turn of the measurement, the alarm actions, the saving and the main tick. The clock stands still.
    void Pass();
    /// Moves the clock on by `step` and makes a pass, until that many seconds have gone by.
    void Run(double seconds, double step = 0.25);

    TestClock clock;
    TestDevices devices;
    EngineServices services;
};
