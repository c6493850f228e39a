#pragma once

// The engine as the layers below it see it. `EngineServices` connects both.

#include "engine/devices/device_hooks.h"
#include "engine/project/model/interfaces/measurement_control.h"

class EngineControl final : public MeasurementControl {
public:
    std::vector<std::shared_ptr<CProject>> RunningProjects() override;
    TimeValue PublishedClock() override;
    bool IsStartingUnattended() override;
    void SuspendDAThread() override;
    void ResumeDAThread() override;
    void LockProject(CProject& project) override;
    void UnlockProject(CProject& project) override;
    void BeginRecording(CProject& project) override;
    void RemoveProject(CProject& project, bool closeWindows) override;
    void UpdateRunningProjects(const QString& goneFile) override;
    void DeviceDataToProject(CProject& project, double time) override;
    void ComputeDeviceSampleRate(CProject& project) override;
    bool TestProjectDevices(CProject& project, std::span<const int> deviceIndexes) override;
    DeviceInfoResult ReadDeviceInfo(int deviceIndex, bool silent, MessageWindow* progress) override;
    void ReportDeviceError(int deviceIndex, const QString& detail) override;
    void QueueGapAlarmActions(CProject& project, Channel& channel, int level, const GapAlarmData& gap) override;
    void AlarmStateChanged(bool backupDue) override;
};

class EngineDeviceHooks final : public DeviceMeasurementHooks {
public:
    bool SuspendOnline(int index) override;
    void ResumeDevice(int index) override;
    bool IsAnyProjectRunning() override;
    void TriggerProjects(int index) override;
    void AddWantedDigitalOutputs(BitBuffer& wanted) override;
    QSet<QString> UsedAnalogOutputs() override;
    bool PrepareResumedDevice(int index) override;
    void LogDeviceSuspended(int index, bool always) override;
    void LogDeviceResumed(int index) override;
    void LogOutputNotSwitchedOn(int index, const QString& name) override;
};
