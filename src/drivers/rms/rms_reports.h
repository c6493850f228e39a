#pragma once

#include "drivers/rms/rms_settings.h"

#include <map>
#include <mutex>

/// What loggers and gateways report to the push server, and what the logger of a configured device is told there. They
/// are known by their serial numbers; a report of any other is dropped. Any thread.
class RMSReports {
public:
    struct Orders {
        int sampleInterval = 0;
        bool onlineActive = true;
    };

    /// For the driver: after every change of a device, which may be one that is still being set up, or goes.
    void FollowDevices(int changed, bool isGoing = false);

    // For the push server.
    bool HasDevices() const;
    /// Those of the first device with that serial number.
    std::optional<Orders> OrdersFor(const QString& serialNumber) const;
    void NoteBattery(const QString& serialNumber, int percent);
    void NoteProbe(const QString& gateway, const GWDeviceInfo& probe, int batteryPercent);

    /// Nothing before the first report. The address is that of a gateway's probe.
    std::optional<int> BatteryLevel(const QString& serialNumber, const QString& address = {}) const;
    /// All that the gateway has announced.
    std::vector<GWDeviceInfo> ProbesOf(const QString& gateway) const;

private:
    struct Device {
        QString serialNumber;
        Orders orders;
    };
    struct Report {
        GWDeviceInfo probe = {};
        int battery = 0;
    };

    bool IsKnown(const QString& serialNumber) const;

    mutable std::mutex m_mutex;
    std::vector<Device> m_devices;
    /// Of each serial number, by the probe's address, which is empty for a logger itself.
    std::map<QString, std::map<QString, Report>> m_reports;
};

RMSReports& TheRMSReports();
