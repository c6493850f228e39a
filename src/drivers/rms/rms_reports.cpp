#include "drivers/rms/rms_reports.h"

#include "engine/devices/table/device_table.h"

void RMSReports::FollowDevices(int changed, bool isGoing)
{
    std::vector<Device> devices;
    for (int index = 0; index < std::max(DeviceCount(), changed + 1); ++index) {
        const DeviceInterfaceData& device = GetDevice(index);
        const auto* const settings = dynamic_cast<const RMSDeviceSettings*>(device.driverSettings.get());
        if (settings && (index != changed || !isGoing))
            devices.push_back({device.serial, {settings->sampleInterval, settings->onlineActive}});
    }
    const std::scoped_lock lock(m_mutex);
    m_devices = std::move(devices);
    if (m_devices.empty())
        m_reports.clear();
}

bool RMSReports::HasDevices() const
{
    const std::scoped_lock lock(m_mutex);
    return !m_devices.empty();
}

std::optional<RMSReports::Orders> RMSReports::OrdersFor(const QString& serialNumber) const
{
    const std::scoped_lock lock(m_mutex);
    const auto device = std::ranges::find(m_devices, serialNumber, &Device::serialNumber);
    return device == m_devices.end() ? std::nullopt : std::optional(device->orders);
}

void RMSReports::NoteBattery(const QString& serialNumber, int percent)
{
    const std::scoped_lock lock(m_mutex);
    if (IsKnown(serialNumber))
        m_reports[serialNumber][{}].battery = percent;
}

void RMSReports::NoteProbe(const QString& gateway, const GWDeviceInfo& probe, int batteryPercent)
{
    const std::scoped_lock lock(m_mutex);
    if (IsKnown(gateway))
        m_reports[gateway][probe.address] = {probe, batteryPercent};
}

std::optional<int> RMSReports::BatteryLevel(const QString& serialNumber, const QString& address) const
{
    const std::scoped_lock lock(m_mutex);
    const auto reports = m_reports.find(serialNumber);
    if (reports == m_reports.end())
        return std::nullopt;
    const auto report = reports->second.find(address);
    return report == reports->second.end() ? std::nullopt : std::optional(report->second.battery);
}

std::vector<GWDeviceInfo> RMSReports::ProbesOf(const QString& gateway) const
{
    const std::scoped_lock lock(m_mutex);
    std::vector<GWDeviceInfo> probes;
    if (const auto reports = m_reports.find(gateway); reports != m_reports.end()) {
        for (const auto& [address, report] : reports->second) {
            if (!address.isEmpty())
                probes.push_back(report.probe);
        }
    }
    return probes;
}

bool RMSReports::IsKnown(const QString& serialNumber) const
{
    return std::ranges::count(m_devices, serialNumber, &Device::serialNumber) > 0;
}

RMSReports& TheRMSReports()
{
    static RMSReports reports;
    return reports;
}
