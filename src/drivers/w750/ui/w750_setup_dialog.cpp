#include "drivers/w750/ui/w750_setup_dialog.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/w750/setup/setup_check.h"
#include "drivers/w750/ui/setup_dialogs.h"
#include "drivers/w750/ui/texts.h"
#include "engine/acquisition/alarms/texts.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/texts.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "workbench/texts.h"

namespace {

using Column = W750SetupColumn;
using Page = W750SetupPage;

constexpr Color Black{0x000000};
constexpr int PrintedPages = 3;

struct ColumnLook {
    UiText heading;
    int width;
};

std::vector<ColumnLook> AlarmColumns()
{
    std::vector<ColumnLook> columns;
    for (std::size_t alarm = 1; alarm <= W750SetupAlarms().size(); ++alarm) {
        columns.push_back({Format("%d.Alarm", alarm), 65});
        columns.push_back({text::AlarmLimit, 70});
        columns.push_back({text::AlarmDelay, 50});
        columns.push_back({text::AlarmHysteresis, 65});
        columns.push_back({text::AlarmRelay, 55});
        columns.push_back({text::ScriptModeColumn, 55});
    }
    return columns;
}

/// Those behind the row's number and the channel.
std::vector<ColumnLook> ColumnsOf(Page page)
{
    switch (page) {
    case Page::Input:
        return {{"Scaling", 60},          {text::SpanMinimum, 65}, {text::SpanMaximum, 65},  {text::ScaleMinimum, 70},
                {text::ScaleMaximum, 75}, {text::Unit, 60},        {text::AverageChoice, 70}};
    case Page::Alarms:
        return AlarmColumns();
    case Page::Math:
        return {{text::On, 40}, {text::GridFormula, 550}, {text::Unit, 60}};
    case Page::ModbusRtu:
        return {{text::InterfacePort, 60},
                {text::StationId, 55},
                {"Sample rate[s]", 95},
                {text::InterfaceAddress, 390},
                {text::QornMarkerColumn, 55}};
    case Page::ModbusTcp:
        return {{"IP/DNS", 200},
                {text::StationId, 55},
                {"Sample rate[s]", 95},
                {text::InterfaceAddress, 250},
                {text::QornMarkerColumn, 55}};
    default:
        return {{text::Device, 100}, {"Format", 120}, {text::InterfaceAddress, 100}};
    }
}

} // namespace

W750SetupListCtrl::W750SetupListCtrl(W750SetupEditing& editing, Page page, bool isReadOnly,
                                     std::function<void(int)> onEdit)
    : SetupListCtrl(isReadOnly, std::move(onEdit)), m_editing(editing), m_page(page)
{
    AddColumn("#", HasChannels() ? 50 : 85, Qt::AlignHCenter);
    if (HasChannels())
        AddColumn(LoadResourceText(text::Channel), 55, Qt::AlignHCenter);
    for (const ColumnLook& column : ColumnsOf(page))
        AddColumn(column.heading, column.width);
    for (int row = 0; row < m_editing.RowCount(page); ++row) {
        AddNumberedRow();
        SetCellText(row, MarkColumn, m_editing.RowText(page, row));
        EnableCellCheck(row, MarkColumn, !readOnly);
        if (HasChannels()) {
            const W750SetupEditing::ChannelLabel label = m_editing.Label(row);
            SetCellTextColors(row, Column::Channel, label.text, Black, label.color);
        }
        RefreshRow(row);
    }
}

int W750SetupListCtrl::FirstEditedColumn() const
{
    return HasChannels() ? Column::Channel + 1 : Column::Channel;
}

QString W750SetupListCtrl::ColumnPrompt(int column) const
{
    const bool isModbusDevice = m_page == Page::ModbusRtu || m_page == Page::ModbusTcp;
    if (isModbusDevice && column == Column::Registers)
        return "Copy from ?";
    return SetupListCtrl::ColumnPrompt(column);
}

bool W750SetupListCtrl::OnCellButton(int row, int column, QString& cellText)
{
    if (m_page == Page::ModbusRtu && column == Column::Port) {
        int number = 0;
        if (W750SetupPort* const port = m_editing.PortOf(row, &number))
            DialogQORNRTUComSettings(number, *port).DoModal();
        return false;
    }
    DialogQORNMBAddress(m_editing.RegistersOf(m_page, row)).DoModal();
    cellText = Cell(row, column).text;
    return true;
}

DialogW750EditSetup::DialogW750EditSetup(W750SetupImage& setup, int deviceIndex, const QString& path, bool isReadOnly)
    : SetupEditorDialog("W750 setup editor", DeviceType::W750, deviceIndex, path, isReadOnly), m_setup(setup),
      m_editing(setup)
{
    SetHelpContext(text::TopicW750.id);
    AddTable(Page::Input, IdInputPage, text::InputRangePage);
    AddTable(Page::Alarms, IdAlarmPage, text::AlarmSettingsPage);
    AddTable(Page::Math, IdMathTable, text::GridFormula);
    AddTable(Page::ModbusRtu, IdRtuTable, "Modbus RTU");
    AddTable(Page::ModbusTcp, IdTcpTable, "Modbus TCP");
    AddTable(Page::ModbusOutputs, IdOutputsTable, Format("Modbus %s", text::GridOutputs));
    AddPrintButton("W750 Setup", PrintedPages);
    AddButton(IdDeEnergize, "De-Energize settings...", [this] { SelectDeEnergizedOutputs(); });
}

void DialogW750EditSetup::AddTable(Page page, int id, const UiText& title)
{
    // The other pages have dialogs that are worth a look. Their edits end with the view.
    const bool hasChannels = page <= Page::Alarms;
    AddPage(new W750SetupListCtrl(m_editing, page, readOnly && hasChannels, [](int) {}), id, title, hasChannels);
}

void DialogW750EditSetup::StoreEdits()
{
    m_editing.StoreEdits();
    for (SetupListCtrl* page : Pages()) {
        for (int row = 0; row < page->GetItemCount(); ++row)
            page->RefreshRow(row);
    }
}

bool DialogW750EditSetup::CheckEdits()
{
    return CheckW750Setup(m_setup);
}

void DialogW750EditSetup::SelectDeEnergizedOutputs()
{
    XCheckBoxSelect dialog("De-Energize");
    dialog.columns = {{.heading = text::Output}};
    for (int output = 0; output < W750SetupImage::OutputCount; ++output)
        dialog.rows.push_back({.state = m_setup.deEnergized[output], .texts = {Format("DO%d", output + 1)}});
    if (dialog.DoModal() != IdOk)
        return;
    for (int output = 0; output < W750SetupImage::OutputCount; ++output)
        m_setup.deEnergized[output] = dialog.rows[output].state;
}

bool EditW750Setup(const DriverCall& call)
{
    const QString path = ChooseSetupToEdit(call);
    if (path.isEmpty())
        return false;
    std::optional<W750SetupImage> setup = ReadW750SetupFile(path);
    if (!setup) {
        ServiceMessage(text::FileWasModified);
        return false;
    }
    const bool viewOnly = IsSetupForViewing(call.block);
    DialogW750EditSetup dialog(*setup, call.index, viewOnly ? QString() : path, viewOnly);
    return RunSetupEditor(call, dialog, [&setup](const QString& target) { return WriteW750SetupFile(target, *setup); });
}
