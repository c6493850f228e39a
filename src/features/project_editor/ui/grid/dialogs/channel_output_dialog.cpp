#include "features/project_editor/ui/grid/dialogs/channel_output_dialog.h"

#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/scan_devices.h"
#include "features/project_editor/texts.h"
#include "features/project_editor/ui/grid/texts.h"
#include "toolkit/lists/dialogs/dialog_list.h"

namespace {

constexpr int VisibleChoices = 20;

constexpr std::pair<int, float ChannelOutput::*> Numbers[] = {
    {DialogChannelOutput::InputLow, &ChannelOutput::inputLow},
    {DialogChannelOutput::InputHigh, &ChannelOutput::inputHigh},
    {DialogChannelOutput::OutputLow, &ChannelOutput::outputLow},
    {DialogChannelOutput::OutputHigh, &ChannelOutput::outputHigh},
    {DialogChannelOutput::DeadBand, &ChannelOutput::deadBand},
};

QStringList OutputChoices(const CProject& project, bool ownDevicesOnly)
{
    QStringList names{LoadResourceText(text::Off)};
    for (const AnalogOutputInfo& output : AnalogOutputList()) {
        if (IsOffered(output) && (!ownDevicesOnly || GetScanDeviceSlot(project, output.deviceIndex) >= 0))
            names << output.name;
    }
    return names;
}

void AddOutputRow(XListCtrl& list, const ChannelOutput& output, QStringList choices)
{
    const int row = list.AddRow({QString::number(list.GetItemCount() + 1)});
    if (!output.outputName.isEmpty() && !choices.contains(output.outputName))
        choices << output.outputName;
    list.SetCellComboByText(row, DialogChannelOutput::Name, true, choices, VisibleChoices, output.outputName, true);
    list.SetCellCheck(row, DialogChannelOutput::Scaling, output.scaling);
    list.SetCellCheck(row, DialogChannelOutput::UseDeadBand, output.useDeadBand);
    for (const auto& [column, number] : Numbers) {
        list.SetCellText(row, column, FloatToString(output.*number));
        list.SetCellEditable(row, column);
    }
}

} // namespace

DialogChannelOutput::DialogChannelOutput(const CProject& project, Channel& channel, bool ownDevicesOnly)
    : XDialog("Channel value to output", nullptr, DialogButtons::OkCancelHelp), m_channel(channel),
      m_list(new DialogListCtrl)
{
    m_list->headerChecks = false;
    m_list->gridLines = true;
    m_list->AddColumn("#", 25, Qt::AlignHCenter);
    m_list->AddColumn(LoadResourceText(text::Output), 160);
    m_list->AddColumn(LoadResourceText(text::GridOutputScaling), 60);
    for (const char* point : {"x1", "x2", "y1", "y2"})
        m_list->AddColumn(point, 55);
    m_list->AddColumn(LoadResourceText(text::GridDeadBand), 40);
    m_list->AddColumn(LoadResourceText(text::GridOutputDeadBand), 85);
    const QStringList choices = OutputChoices(project, ownDevicesOnly);
    for (const ChannelOutput& output : channel.settings.outputs)
        AddOutputRow(*m_list, output, choices);
    Body().Add(IdList, m_list);
}

void DialogChannelOutput::OnOK()
{
    m_list->CommitEdit();
    auto outputs = m_channel.settings.outputs;
    for (int row = 0; row < OutputsPerChannel; ++row) {
        ChannelOutput& output = outputs[row];
        output.outputName = m_list->FindComboEntry(row, Name) > 0 ? m_list->GetCellText(row, Name) : QString();
        output.scaling = m_list->IsCellChecked(row, Scaling);
        output.useDeadBand = m_list->IsCellChecked(row, UseDeadBand);
        for (const auto& [column, number] : Numbers) {
            const QString entered = m_list->GetCellText(row, column);
            bool isNumber = true;
            if (entered != FloatToString(output.*number))
                output.*number = static_cast<float>(ParseFloatValue(entered, &isNumber));
            if (!isNumber) {
                ShowMessage(text::SyntaxError);
                m_list->EditCell(row, column);
                return;
            }
        }
    }
    m_channel.settings.outputs = outputs;
    XDialog::OnOK();
}
