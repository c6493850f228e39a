#include "drivers/mx_mw/ui/mx_setup_dialog.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/mx_mw/ui/texts.h"
#include "engine/devices/texts.h"
#include "engine/texts.h"

namespace {

constexpr Color Black{0x000000};
constexpr Color White{0xFFFFFF};

struct ColumnLook {
    QString heading;
    int width;
};

QString Heading(const Text& text)
{
    return LoadResourceText(text);
}

std::vector<ColumnLook> InputColumns()
{
    return {{Heading(text::ScriptModeColumn), 70},
            {Format("%s/%s", text::DownloadRangeColumn, text::GridType), 145},
            {Heading(text::SpanMinimum), 65},
            {Heading(text::SpanMaximum), 65},
            {"Scaling", 60},
            {"Dec. point", 75},
            {Heading(text::ScaleMinimum), 70},
            {Heading(text::ScaleMaximum), 75},
            {Heading(text::Unit), 55},
            {"Delta", 48},
            {Heading(text::ReferenceChannel), 65}};
}

std::vector<ColumnLook> AlarmColumns(int levels)
{
    std::vector<ColumnLook> columns;
    for (int level = 1; level <= levels; ++level) {
        columns.push_back({Format("Alarm %d", level), 60});
        columns.push_back({Heading(text::Value), 55});
        columns.push_back({Heading(text::AlarmHysteresis), 70});
        columns.push_back({Heading(text::AlarmRelay), levels > 2 ? 60 : 100});
    }
    if (levels > 2)
        columns.push_back({"Delay", 50});
    return columns;
}

std::vector<ColumnLook> ExtrasColumns(bool isMW100)
{
    return {{Heading(text::Tag), isMW100 ? 200 : 120},
            {Heading(text::Comment), isMW100 ? 0 : 120},
            {"Filter", 55},
            {"Burnout", 65},
            {"RJC-Type", 75},
            {"RJC-Volt", 70},
            {"Power on", 70},
            {"Error", 60},
            {"Preset", 60}};
}

std::vector<ColumnLook> ColumnsOf(MXPage page, const MXSetupEditing& editing)
{
    switch (page) {
    case MXPage::Input:
        return InputColumns();
    case MXPage::Alarms:
        return AlarmColumns(editing.AlarmLevels());
    case MXPage::Extras:
        return ExtrasColumns(editing.IsMW100());
    case MXPage::Math:
        return {{Heading(text::On), 40},  {Heading(text::GridFormula), 350}, {"DP", 50}, {"L", 60}, {"H", 60},
                {Heading(text::Unit), 60}};
    default:
        return {{Heading(text::Value), 90}};
    }
}

Color ColorOf(MXModuleKind module)
{
    switch (module) {
    case MXModuleKind::Universal4:
        return Color{0x80FF80};
    case MXModuleKind::FourWire:
        return Color{0xFFB4B4};
    case MXModuleKind::DigitalInputs5V:
    case MXModuleKind::DigitalInputs24V:
        return Color{0x00FFFF};
    case MXModuleKind::DigitalOutputs:
        return Color{0x0000FF};
    case MXModuleKind::AnalogOutputs:
        return White;
    default:
        return Color{0x00FF00};
    }
}

} // namespace

MXListCtrl::MXListCtrl(MXSetupEditing& editing, MXPage page, bool isReadOnly, std::function<void(int)> onEdit)
    : SetupListCtrl(isReadOnly, std::move(onEdit)), m_editing(editing), m_page(page)
{
    AddColumns();
    for (int row = 0; row < m_editing.RowCount(page); ++row) {
        AddNumberedRow();
        EnableCellCheck(row, MarkColumn, !readOnly);
        if (HasChannels()) {
            const MXSetupEditing::Row& channel = m_editing.Channels()[row];
            SetCellTextColors(row, MXColumn::Channel, Format(" %02d", channel.channel.channel), Black,
                              ColorOf(channel.values.module));
        }
        RefreshRow(row);
    }
}

int MXListCtrl::FirstEditedColumn() const
{
    return HasChannels() ? MXColumn::Channel + 1 : MXColumn::Channel;
}

void MXListCtrl::AddColumns()
{
    AddColumn("#", 60, Qt::AlignHCenter);
    if (HasChannels())
        AddColumn(Heading(text::Channel), 60, Qt::AlignHCenter);
    for (const ColumnLook& column : ColumnsOf(m_page, m_editing)) {
        const int added = AddColumn(column.heading, column.width);
        setColumnHidden(added, column.width == 0);
    }
}

std::optional<QString> MXListCtrl::AskSelection(const SetupCell& cell)
{
    RowsPrompt prompt{
        .caption = text::SelectRelays, .columns = {LoadResourceText(text::AlarmRelay)}, .checkBoxes = true};
    const QStringList chosen = cell.text.split(',');
    for (const QString& relay : cell.choices) {
        if (chosen.contains(relay))
            prompt.preselected += static_cast<int>(prompt.rows.size());
        prompt.rows += QStringList("Relay " + relay);
    }
    const std::optional<QList<int>> rows = ::SelectRows(prompt);
    if (!rows)
        return std::nullopt;
    QStringList relays;
    for (const int row : *rows)
        relays += cell.choices.value(row);
    if (m_editing.IsMW100() && relays.size() > 1) {
        ServiceMessage(text::OnlyOneRelay);
        relays = relays.first(1);
    }
    return relays.join(',');
}

DialogMXSetup::DialogMXSetup(MXSetupData& setup, int deviceIndex, const QString& path, bool isReadOnly, Writer write)
    : SetupEditorDialog("MX setup", setup.deviceType, deviceIndex, path, isReadOnly), m_setup(setup), m_editing(setup),
      m_write(std::move(write))
{
    SetHelpContext(text::TopicMXMW.id);
    AddTable(MXPage::Input, IdInputPage, text::InputRangePage);
    AddTable(MXPage::Alarms, IdAlarmPage, text::AlarmSettingsPage);
    AddTable(MXPage::Extras, IdExtrasPage, text::ExtrasSheetCaption);
    if (m_editing.IsMW100()) {
        AddTable(MXPage::Math, IdMathPage, text::GridFormula);
        AddTable(MXPage::Constants, IdConstantsPage, text::ConstantsPage);
    }
    AddPrintButton(m_editing.IsMW100() ? "MW Setup" : "MX Setup", static_cast<int>(Pages().size()));
}

void DialogMXSetup::AddTable(MXPage page, int id, const Text& title)
{
    // The mode of a channel decides what the other pages show.
    const auto refreshOthers = [this, page](int row) {
        if (page != MXPage::Input)
            return;
        for (const MXPage other : {MXPage::Alarms, MXPage::Extras})
            Pages()[static_cast<std::size_t>(other)]->RefreshRow(row);
    };
    AddPage(new MXListCtrl(m_editing, page, readOnly, refreshOthers), id, title, page < MXPage::Math);
}

bool EditMXSetup(const DriverCall& call, const std::function<bool(const QString&, DeviceType, MXSetupData&)>& read,
                 const DialogMXSetup::Writer& write)
{
    const QString path = ChooseSetupToEdit(call);
    if (path.isEmpty())
        return false;
    MXSetupData setup;
    if (!read(path, call.block.deviceType, setup)) {
        ServiceMessage(text::FileWasModified);
        return false;
    }
    DialogMXSetup dialog(setup, call.index, path, IsSetupForViewing(call.block), write);
    return RunSetupEditor(call, dialog, [&](const QString& target) { return write(target, setup); });
}
