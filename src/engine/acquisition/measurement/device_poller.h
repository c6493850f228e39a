#pragma once

#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_table.h"

#include <QByteArray>
#include <QString>

#include <array>

/// Takes the device's busy flag, unless another thread has borrowed the device. Measurement thread.
bool ClaimDevice(DeviceInterfaceData& device);

/// The device side of a pass: which devices are called, and the state machine of their polls. Measurement thread.
class DevicePoller {
public:
    void BeginPass();
    /// A scan that begins now needs the device's records of this many seconds.
    void RequestCatchUp(int index, double seconds);
    void MarkDueDevices(const RunningProjectList& projects, TimeValue clock);
    void CallDueDevices();
    /// A scan begins. Those in progress have taken the device's last answer, or get the next one, too.
    void ExpectAnswer(int index);
    /// How much longer a scan waits for the device. After a failed poll that is `seconds` in all, or as long as its
    /// answers usually take, since the next one may last until the time-out. Without a failure there is no limit.
    double TimeLeftFor(int index, double seconds) const;
    /// A scan ends without the device's answer, which comes too late for this scan, and is too old for the next one.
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

    /// All that is remembered of one device's polls. Times are on the clock that nobody sets.
    struct Poll {
        bool isDue = false; ///< In this pass.
        double expectedSince = 0;
        double catchUpSpan = 0;
        int pingCount = 0;
        std::array<double, 2> answerTimes{}; ///< How many seconds the last answers took.
        int failures = 0;                    ///< In a row.
        double silentSince = 0;              ///< With failures.
        double restEnd = 0;                  ///< Of a silent device on a line that others need; 0 for no rest.
        bool isLeftBehind = false;           ///< By a scan that the poll under way was for.
        /// Since a failure, whatever the device has answered meanwhile, and at first, for one from before the start.
        bool mayHaveGap = true;
        CallSteps steps;
    };

    void MarkScanDevices(const CProject& project);
    void EndAnswer(int index);
    bool LeaveAtRest(int index);
    bool IsLineNeeded(int index) const;
    bool HasToWaitForLine(int index) const;
    void ServeDevice(int index, DeviceInterfaceData& device);
    Outcome Advance(int index, DeviceInterfaceData& device);
    Outcome Reopen(int index, DeviceInterfaceData& device);
    void StartCall(int index, DeviceInterfaceData& device);
    Outcome Call(int index, DeviceInterfaceData& device);
    void NoteFailedPoll(int index, const DeviceInterfaceData& device);
    const CallSteps& StepsOf(int index, const DeviceInterfaceData& device);

    std::array<Poll, MaxDevices> m_polls;
};
