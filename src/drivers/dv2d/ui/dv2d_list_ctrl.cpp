#include "drivers/dv2d/ui/dv2d_list_ctrl.h"

#include "common/texts.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr int MostDevicesShown = 10;
constexpr int LeastChannelsShown = 20;
constexpr int NumberWidth = 35;
constexpr int DeviceWidth = 140;
constexpr int ChannelWidth = 105;

QStringList DeviceNames()
{
    QStringList names;
    for (const DeviceInterfaceData& device : ConfiguredDevices())
        names += GetDeviceName(device.type, device.specifier);
    return names;
}

} // namespace

DV2DListCtrl::DV2DListCtrl(std::vector<DV2DInputDeviceInfo>& inputs, bool readOnly)
    : m_inputs(inputs), m_readOnly(readOnly)
{
    gridLines = true;
}

void DV2DListCtrl::ShowChannels(bool show)
{
    DeleteAllColumns();
    AddColumn("#", NumberWidth, Qt::AlignCenter);
    AddColumn(LoadResourceText(text::Device), DeviceWidth);
    if (show)
        AddColumn(LoadResourceText(text::Channel), ChannelWidth);
    Fill();
}

int DV2DListCtrl::DeviceOf(int row) const
{
    const DeviceId& device = m_inputs[row].device;
    return FindDevice(device.type, device.specifier);
}

void DV2DListCtrl::Fill()
{
    DeleteAllRowsAndData();
    const QStringList devices = DeviceNames();
    const int shown = std::min(static_cast<int>(devices.size()), MostDevicesShown);
    for (int row = 0; row < std::ssize(m_inputs); ++row) {
        InsertRow(row, QString::number(row + 1));
        SetCellCombo(row, DeviceColumn, true, devices, shown, std::max(DeviceOf(row), 0));
        // One that is missing stays until the user chooses another.
        SetCellText(row, DeviceColumn, GetDeviceName(m_inputs[row].device.type, m_inputs[row].device.specifier));
        FillChannel(row);
    }
}

void DV2DListCtrl::FillChannel(int row)
{
    if (GetColumnCount() <= ChannelColumn)
        return;
    const int device = DeviceOf(row);
    const QStringList channels = IsConfiguredDevice(device) ? GetDevice(device).channelNames : QStringList();
    SetCellComboByText(row, ChannelColumn, true, channels,
                       std::max(static_cast<int>(channels.size()), LeastChannelsShown), m_inputs[row].channelName,
                       true);
    if (!m_inputs[row].channelName.isEmpty())
        SetCellText(row, ChannelColumn, m_inputs[row].channelName);
}

void DV2DListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    if (column != DeviceColumn || !IsConfiguredDevice(index))
        return;
    DV2DInputDeviceInfo& input = m_inputs[row];
    input.device = GetDevice(index).Id();
    if (!GetDevice(index).channelNames.contains(input.channelName))
        input.channelName.clear();
    FillChannel(row);
}

void DV2DListCtrl::ReadBack()
{
    for (int row = 0; row < std::min<int>(GetItemCount(), std::ssize(m_inputs)); ++row) {
        m_inputs[row].device = ParseDeviceName(GetCellText(row, DeviceColumn));
        if (GetColumnCount() > ChannelColumn)
            m_inputs[row].channelName = GetCellText(row, ChannelColumn);
    }
}
