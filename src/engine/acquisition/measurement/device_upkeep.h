#pragma once

#include "engine/acquisition/engine/zel.h"
#include "engine/devices/table/device_table.h"

#include <array>

struct DeviceInterfaceData;

/// Hands the device the values that the plug-in library wants on its outputs, and any others that wait. Measurement
/// thread.
void WriteDeviceOutputData(int index);

/// The time from which some device asks for another pass; that of the present one when every pass counts. Measurement
/// thread, at the end of a pass.
TimeValue NextDeviceWork(TimeValue clock);

/// What a pass does for the devices beside polling them. Measurement thread.
class DeviceUpkeep {
public:
    /// Moves the times by which devices are served along with the clock, and has their own clocks set again.
    void FollowClockJump(double jump, TimeValue clock);
    /// Twice a second, has the inputs read that start and stop the projects.
    void CheckExternalControl(const RunningProjectList& projects, TimeValue clock);
    /// Takes every device with waiting outputs one step further in writing them.
    void OutputProcedure(TimeValue clock);
    /// Sets the clocks that were not set for a day, three in a second at most.
    void SyncDeviceClocks(TimeValue clock);
    void SendKeepAlives();
    /// Writes the outputs of the devices again that have come back, and those that a device without polls has missed.
    void CheckDeviceRecovery(const RunningProjectList& projects, TimeValue clock);

private:
    void WriteOutputs(int index, DeviceInterfaceData& device);
    void PlanRenewal(int index, DeviceInterfaceData& device);
    void RenewOutputsWithoutPolls();

    TimeValue m_lastExternalCheck = 0;
    TimeValue m_lastClockCheck = 0;
    // In precise seconds.
    std::array<double, MaxDevices> m_nextOutputAttempt{}; ///< 0 unless the device was away
    std::array<double, MaxDevices> m_nextRenewal{};       ///< 0: no output was missed
    double m_nextRenewalCheck = 0;
};
