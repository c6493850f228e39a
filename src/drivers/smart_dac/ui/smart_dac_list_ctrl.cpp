#include "drivers/smart_dac/ui/smart_dac_list_ctrl.h"

#include "common/format.h"
#include "common/texts.h"
#include "drivers/smart_dac/ui/texts.h"
#include "engine/devices/texts.h"

namespace {

using Column = SmartDacColumn;

// As the channels are marked on the recorder's own pages.
constexpr Color CurrentInputColor{0x00FFFF};
constexpr Color ContactInputColor{0xFFBCA8};
constexpr Color InputColor{0x00FF00};
constexpr Color OutputColor{0x0000FF};
constexpr Color MathColor{0xFFFFFF};
constexpr Color Black{0x000000};

struct ColumnLook {
    QString heading;
    int width;
};

std::vector<ColumnLook> InputColumns(bool hasAnalogOutputs)
{
    const auto text = [](const Text& heading) { return LoadResourceText(heading); };
    return {{text(text::ScriptModeColumn), 80},
            {Format("%s/%s", text::DownloadRangeColumn, text::GridType), 125},
            {text(text::SpanMinimum), 65},
            {text(text::SpanMaximum), 65},
            {text(text::GridFormula), 60},
            {"DP", 35},
            {text(text::ScaleMinimum), 75},
            {text(text::ScaleMaximum), 75},
            {text(text::Unit), 55},
            {text(text::ReferenceChannel), 60},
            hasAnalogOutputs ? ColumnLook{"Bias/Preset", 80} : ColumnLook{"Bias", 50}};
}

std::vector<ColumnLook> AlarmColumns()
{
    std::vector<ColumnLook> columns;
    for (int level = 1; level <= SmartDacAlarmLevelCount; ++level) {
        columns.push_back({LoadResourceText(text::GridType) + QString::number(level), 50});
        columns.push_back({LoadResourceText(text::Value), 60});
        columns.push_back({LoadResourceText(text::AlarmHysteresis), 65});
        columns.push_back({LoadResourceText(text::AlarmRelay), 72});
    }
    columns.push_back({LoadResourceText(text::AlarmDelay), 45});
    return columns;
}

std::vector<ColumnLook> ColumnsOf(SmartDacPage page, bool hasAnalogOutputs)
{
    switch (page) {
    case SmartDacPage::Input:
        return InputColumns(hasAnalogOutputs);
    case SmartDacPage::Alarms:
        return AlarmColumns();
    case SmartDacPage::Extras:
        return {{"Tag", 150}, {"TagNo", 120}, {"Filter", 55}, {"Burnout", 65}, {"Average", 60}};
    case SmartDacPage::Math:
        return {{LoadResourceText(text::On), 40},
                {LoadResourceText(text::GridFormula), 350},
                {"DP", 50},
                {"L", 60},
                {"H", 60},
                {LoadResourceText(text::Unit), 60}};
    default:
        return {{LoadResourceText(text::Value), 90}};
    }
}

Color ColorOf(const SmartDacSetupEditing::Row& row)
{
    if (row.channel.direction != SmartDacDirection::Input)
        return OutputColor;
    switch (row.moduleKind) {
    case SmartDacModuleKind::Current:
        return CurrentInputColor;
    case SmartDacModuleKind::DigitalInput:
    case SmartDacModuleKind::DigitalInputOutput:
    case SmartDacModuleKind::Pulse:
        return ContactInputColor;
    default:
        return InputColor;
    }
}

} // namespace

SmartDacListCtrl::SmartDacListCtrl(SmartDacSetupEditing& editing, SmartDacPage page, bool isReadOnly,
                                   std::function<void(int)> onEdit)
    : SetupListCtrl(isReadOnly, std::move(onEdit)), m_editing(editing), m_page(page)
{
    AddColumns();
    for (int row = 0; row < m_editing.RowCount(page); ++row) {
        AddNumberedRow();
        EnableCellCheck(row, MarkColumn, !readOnly);
        if (page != SmartDacPage::Constants)
            ShowChannel(row);
        RefreshRow(row);
    }
}

int SmartDacListCtrl::FirstEditedColumn() const
{
    return m_page == SmartDacPage::Constants ? Column::Constant : Column::Channel + 1;
}

void SmartDacListCtrl::AddColumns()
{
    AddColumn("#", 60, Qt::AlignHCenter);
    if (m_page != SmartDacPage::Constants)
        AddColumn(LoadResourceText(text::Channel), 60, Qt::AlignHCenter);
    const bool hasAnalogOutputs = std::ranges::any_of(
        m_editing.Channels(), [](const auto& row) { return row.channel.direction == SmartDacDirection::AnalogOutput; });
    for (const ColumnLook& column : ColumnsOf(m_page, hasAnalogOutputs))
        AddColumn(column.heading, column.width);
}

void SmartDacListCtrl::ShowChannel(int row)
{
    const auto& channels = m_editing.Channels();
    if (m_page == SmartDacPage::Math || row >= std::ssize(channels)) {
        const int number =
            m_editing.MathNumber(m_page == SmartDacPage::Math ? row : row - static_cast<int>(channels.size()));
        SetCellTextColors(row, Column::Channel, Format(m_page == SmartDacPage::Math ? "%03d" : "A%03d", number), Black,
                          MathColor);
    } else {
        SetCellTextColors(row, Column::Channel, Format("%04d", channels[row].channel.number), Black,
                          ColorOf(channels[row]));
    }
}
