#pragma once

// Taking projects into the measurement engine and out of it. GUI thread. Users start a project through `DAManager`,
// which prepares it and then calls these.

#include "engine/project/runtime/start_options.h"

#include <memory>
#include <span>

class CProject;
class DeviceTests;

/// Checks and opens the project's devices, appends it to the running projects and, unless it waits for its batch or
/// its start input, begins its recording. With `unattended` nobody is asked. `tests` may have asked its devices
/// already.
StartResult AddProject(CProject& project, bool unattended, StartOptions options = {},
                       const DeviceTests* tests = nullptr);

/// Begins the tests that the project's start needs, but for devices that have answered in its `last` ones.
DeviceTests BeginDeviceTests(CProject& project, const DeviceTests* last = nullptr);

/// Tests the project's scan devices. Those that do not answer are suspended, if the user or the settings allow it.
/// `StartResult::Started` when all can be used. The program goes on meanwhile. With `tests` it does not wait: a device
/// whose own is still under way counts as silent.
StartResult TestProjectDevices(CProject& project, bool unattended, StartOptions options,
                               const DeviceTests* tests = nullptr);
/// The same for the devices that a running project gets. Nothing else happens meanwhile.
StartResult TestAddedDevices(std::span<const int> devices);

/// For a project among the running ones. With `waitForStart` it takes no scan yet.
void BeginRecording(CProject& project, bool waitForStart = false);

struct StopOptions {
    bool restart = false; ///< a new recording begins at once
    bool resetMath = false;
};

/// Hands over the scans that have been recorded so far, without waiting for the one under way.
void SaveRecordedScans(CProject& project);
/// Ends the recording and saves the last data. The project stays among the running ones.
void StopProject(CProject& project, const StopOptions& options = {});
/// Stops the project, runs the actions of its end and closes its devices. Nothing for one that is not running. With
/// `keepResumeFile` the next start of the program still resumes it.
void RemoveProject(CProject& project, bool keepResumeFile = false);
/// The same for several, from the last to the first. They wait together until their last data is saved.
void RemoveProjects(std::span<const std::shared_ptr<CProject>> projects, bool keepResumeFile);
/// Removes every project that the user may stop. Those that wait for their start do not start any more.
void StopAllProjects(bool keepResumeFile, bool audit);

/// Both tell whether they changed anything.
bool PauseProject(CProject& project);
bool ContinueProject(CProject& project);

/// Notes whether any running project is started or stopped by a digital input.
void UpdateExternalControl();
