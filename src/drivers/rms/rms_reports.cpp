#include "drivers/rms/rms_reports.h"

#include "drivers/rms/rms_driver.h"
#include "engine/devices/table/device_table.h"

void RMSReports::KeepDevice(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    const RMSDeviceSettings& settings = RMSDriver::SettingsOf(device);
    const std::scoped_lock lock(m_mutex);
    m_devices[index] = {device.serial, {settings.sampleInterval, settings.onlineActive}};
}

void RMSReports::ForgetDevice(int index)
{
    const std::scoped_lock lock(m_mutex);
    m_devices.erase(index);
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
    for (const auto& [index, device] : m_devices) {
        if (device.serialNumber == serialNumber)
            return device.orders;
    }
    return std::nullopt;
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
    return std::ranges::any_of(m_devices, [&](const auto& entry) { return entry.second.serialNumber == serialNumber; });
}

RMSReports& TheRMSReports()
{
    static RMSReports reports;
    return reports;
}
