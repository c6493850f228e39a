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
    return std::max(FindDevice(device.type, device.specifier), 0);
}

void DV2DListCtrl::Fill()
{
    DeleteAllRowsAndData();
    const QStringList devices = DeviceNames();
    const int shown = std::min(static_cast<int>(devices.size()), MostDevicesShown);
    for (int row = 0; row < std::ssize(m_inputs); ++row) {
        InsertRow(row, QString::number(row + 1));
        SetCellCombo(row, DeviceColumn, true, devices, shown, DeviceOf(row));
        FillChannel(row);
    }
}

void DV2DListCtrl::FillChannel(int row)
{
    if (GetColumnCount() <= ChannelColumn || DeviceCount() == 0)
        return;
    const QStringList& channels = GetDevice(DeviceOf(row)).channelNames;
    SetCellComboByText(row, ChannelColumn, true, channels,
                       std::max(static_cast<int>(channels.size()), LeastChannelsShown), m_inputs[row].channelName,
                       true);
}

void DV2DListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    if (column != DeviceColumn || !IsConfiguredDevice(index))
        return;
    m_inputs[row].device = GetDevice(index).Id();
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
