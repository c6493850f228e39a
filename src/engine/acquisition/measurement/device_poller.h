#pragma once

#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_table.h"

#include <QByteArray>
#include <QString>

#include <array>

struct DeviceInterfaceData;

/// Takes the device's busy flag, unless another thread has borrowed the device. Measurement thread.
bool ClaimDevice(DeviceInterfaceData& device);

/// The device side of a pass: which devices are called, and the state machine of their polls. Measurement thread.
class DevicePoller {
public:
    DevicePoller() { m_mayHaveGap.fill(true); }

    void BeginPass();
    /// A scan that begins now needs the device's records of this many seconds.
    void RequestCatchUp(int index, double seconds);
    void MarkDueDevices(const RunningProjectList& projects, TimeValue clock);
    void CallDueDevices();
    /// Makes the devices ready again whose answer no scan in progress needs any more.
    void ReleaseIdleDevices(const RunningProjectList& projects);
    /// Whether only scans that wait for a file still need the device's answer. That can take for ever.
    bool IsKeptForFile(int index) const { return m_keptForFile[index]; }
    /// A scan begins. It polls a device that is kept for a file again, and the others get that answer, too.
    void ExpectAnswer(int index);
    /// Whether the last poll of the device failed, and it was asked again so many seconds ago, and longer ago than its
    /// answers usually take. This one may take until the time-out.
    bool HasHadItsTime(int index, double afterOneFailure, double afterMore) const;
    /// A scan ends without the device's answer. That comes too late for it, and is too old for the next one.
    void LeaveBehind(int index);

private:
    enum class Outcome {
        Pending,
        NoData,
        Data,
        Failed,
    };

    /// The two steps that the flight recorder gets around a driver call, kept so that a poll formats nothing.
    struct CallSteps {
        QString deviceName;
        QByteArray start;
        QByteArray end;
    };

    void MarkScanDevices(const CProject& project);
    void ServeDevice(int index, DeviceInterfaceData& device);
    Outcome Advance(int index, DeviceInterfaceData& device);
    Outcome Reopen(int index, DeviceInterfaceData& device);
    void StartCall(int index, DeviceInterfaceData& device);
    Outcome Call(int index, DeviceInterfaceData& device);
    const CallSteps& StepsOf(int index, const DeviceInterfaceData& device);

    std::array<bool, MaxDevices> m_due{};
    std::array<bool, MaxDevices> m_keptForFile{};
    std::array<int, MaxDevices> m_failures{};                      ///< In a row.
    std::array<bool, MaxDevices> m_isLeftBehind{};                 ///< By a scan that the poll under way was for.
    std::array<double, MaxDevices> m_expectedSince{};              ///< On the clock that nobody sets.
    std::array<std::array<double, 2>, MaxDevices> m_answerTimes{}; ///< How many seconds its last answers took.
    std::array<double, MaxDevices> m_catchUpSpans{};
    std::array<CallSteps, MaxDevices> m_steps;
    /// Since a failure, whatever the device has answered meanwhile, and at first, for one from before the start.
    std::array<bool, MaxDevices> m_mayHaveGap;
};
