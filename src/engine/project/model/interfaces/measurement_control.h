#pragma once

#include "common/connector.h"
#include "common/time/time_value.h"

#include <QString>

#include <memory>
#include <span>
#include <vector>

class CProject;
class MessageWindow;
struct Channel;

/// An alarm found in filled gap data; its actions use these instead of the live values.
struct GapAlarmData {
    float limit = 0;
    float value = 0;
    TimeValue time = 0;
};

struct DeviceInfoResult {
    bool ok = false;
    bool abort = false; ///< asking again will not help
    QString error = {};
};

/// What project code needs of the measurement engine and of the data-acquisition manager, which stand above it:
/// `Connected<MeasurementControl>()`. Unconnected, nothing is running. Any thread, unless said otherwise.
/// To hold the measurement off one device, see `DeviceMeasurementHooks`.
class MeasurementControl {
public:
    virtual ~MeasurementControl() = default;

    virtual std::vector<std::shared_ptr<CProject>> RunningProjects() { return {}; }
    /// The clock of the measurement thread's current pass; without that thread, the program clock.
    virtual TimeValue PublishedClock();
    /// The autostart, a restart or a project list is starting projects: errors are logged, not shown.
    virtual bool IsStartingUnattended() { return false; }

    /// Holds the measurement thread between two passes; calls nest. Prefer `MeasurementPause`.
    virtual void SuspendDAThread() {}
    virtual void ResumeDAThread() {}
    /// Holds it off one project. Prefer `ProjectLock`.
    virtual void LockProject(CProject&) {}
    virtual void UnlockProject(CProject&) {}

    /// Begins the recording of a project that waited in the running list. GUI thread.
    virtual void BeginRecording(CProject&) {}
    /// Stops the project and takes it out of the running list. GUI thread.
    virtual void RemoveProject(CProject&, bool /*closeWindows*/) {}
    /// Rewrites the list from which running projects are resumed, after one has moved. A start that has yet to read
    /// that list passes over `goneFile`.
    virtual void UpdateRunningProjects(const QString& /*goneFile*/ = {}) {}
    /// Builds one scan without device data, stamped `time`, while `ProjectState::FillingRestartGap` is set.
    virtual void DeviceDataToProject(CProject&, double /*time*/) {}
    /// Works out anew how often each device is needed by the running projects, and whether inputs start or stop them.
    virtual void ComputeDeviceSampleRate(CProject&) {}

    /// Opens and tests devices for a project; true when all can be used. GUI thread.
    virtual bool TestProjectDevices(CProject&, std::span<const int> /*deviceIndexes*/) { return false; }
    /// Asks the device for its information text, which goes into its record. A failure is shown unless `silent`, or
    /// logged when starting unattended.
    virtual DeviceInfoResult ReadDeviceInfo(int /*deviceIndex*/, bool /*silent*/, MessageWindow* /*progress*/)
    {
        return {};
    }
    /// Counts a failed call of the device and reports it once there are enough.
    virtual void ReportDeviceError(int /*deviceIndex*/, const QString& /*text*/) {}

    virtual void QueueGapAlarmActions(CProject&, Channel&, int /*level*/, const GapAlarmData&) {}
    /// An alarm was acknowledged or reset: the online alarm list is rebuilt.
    virtual void AlarmStateChanged(bool /*backupDue*/) {}
};

/// Keeps the measurement thread between two passes.
class MeasurementPause {
public:
    MeasurementPause() { m_control.SuspendDAThread(); }
    ~MeasurementPause() { m_control.ResumeDAThread(); }
    MeasurementPause(const MeasurementPause&) = delete;
    MeasurementPause& operator=(const MeasurementPause&) = delete;

private:
    MeasurementControl& m_control = Connected<MeasurementControl>();
};

/// Keeps the measurement thread off one project.
class ProjectLock {
public:
    explicit ProjectLock(CProject& project) : m_project(project) { m_control.LockProject(m_project); }
    ~ProjectLock() { m_control.UnlockProject(m_project); }
    ProjectLock(const ProjectLock&) = delete;
    ProjectLock& operator=(const ProjectLock&) = delete;

private:
    MeasurementControl& m_control = Connected<MeasurementControl>();
    CProject& m_project;
};
