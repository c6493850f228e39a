#include "drivers/modbus/ui/modbus_list_ctrl.h"

#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/insert_channels_dialog.h"
#include "drivers/modbus/ui/texts.h"
#include "workbench/texts.h"

namespace {

using Column = ModbusListCtrl::Column;
using enum ModbusListCtrl::Column;

constexpr char NoValue[] = "---";
constexpr int HighestAddress = 999999;
constexpr int FirstOutputAddress = 1;

struct ColumnLook {
    UiText heading;
    int width;
    int maxLength = 0;
    QStringList choices = {};
};

ColumnLook LookOf(Column column)
{
    switch (column) {
    case Mark:
        return {"#", 55};
    case Address:
        return {text::InterfaceAddress, 70, 6};
    case Output:
        return {text::Output, 80, 0, {"Analog", "Digital", "Coil"}};
    case Type:
        return {text::GridType, 90, 0, {"INT", "FLOAT", "INT32", "INT32S24", "MOD10-3", "MOD10-4"}};
    case Sign:
        return {QString("INT " + LoadResourceText(text::GridType)), 85, 0, {"unsigned", "signed"}};
    case Unit:
        return {text::Unit, 55, 10};
    case Tag:
        return {text::Tag, 130, 50};
    case Minimum:
        return {text::MinimumColumn, 75, 12};
    case Maximum:
        return {text::MaximumColumn, 75, 12};
    case Divisor:
        return {"Div", 45, 10};
    default:
        return {text::ModbusPreset, 70, 10};
    }
}

std::vector<Column> ColumnsOf(ModbusListCtrl::Direction direction)
{
    if (direction == ModbusListCtrl::Direction::Read)
        return {Mark, Address, Type, Sign, Unit, Tag, Minimum, Maximum, Divisor};
    return {Mark, Address, Output, Type, Sign, Tag, Preset};
}

QString TextOf(const ModbusChannelInfo& entry, Column column)
{
    switch (column) {
    case Address:
        return QString::number(entry.address);
    case Output:
        return LookOf(column).choices.value(static_cast<int>(entry.outputKind));
    case Type:
        return LookOf(column).choices.value(static_cast<int>(entry.format));
    case Sign:
        return LookOf(column).choices.value(entry.isSigned);
    case Unit:
        return entry.unit;
    case Tag:
        return entry.tag;
    case Minimum:
        return FloatToString(entry.minimum);
    case Maximum:
        return FloatToString(entry.maximum);
    case Divisor:
        return FloatToString(entry.divisor);
    default:
        return entry.preset;
    }
}

/// Beeps when the column does not take the text.
bool CheckText(ModbusListCtrl::Direction direction, Column column, const QString& typed)
{
    bool fits = true;
    if (column == Address && direction == ModbusListCtrl::Direction::Write)
        fits = IsNumberInRange(typed.trimmed(), FirstOutputAddress, ModbusChannelInfo::HighestOutputAddress);
    else if (column == Address)
        fits = !typed.isEmpty() && IsNumberInRange(typed.trimmed(), 0, HighestAddress);
    else if (column != Unit && column != Tag)
        ParseFloatValue(typed, &fits);
    if (!fits)
        BeepDefault();
    return fits;
}

void SetText(ModbusChannelInfo& entry, Column column, const QString& typed)
{
    const auto number = static_cast<float>(ParseFloatValue(typed));
    if (column == Address)
        entry.address = typed.toInt();
    else if (column == Unit)
        entry.unit = typed;
    else if (column == Tag)
        entry.tag = typed;
    else if (column == Minimum)
        entry.minimum = number;
    else if (column == Maximum)
        entry.maximum = number;
    else if (column == Divisor)
        entry.divisor = number == 0 ? 1 : number;
    else
        entry.preset = typed;
}

} // namespace

ModbusListCtrl::ModbusListCtrl(Direction direction, std::vector<ModbusChannelInfo>& entries, bool readOnly)
    : m_direction(direction), m_columns(ColumnsOf(direction)), m_entries(entries), m_readOnly(readOnly)
{
    for (const Column column : m_columns)
        AddColumn(LookOf(column).heading, LookOf(column).width);
    Fill();
}

void ModbusListCtrl::Fill()
{
    DeleteAllRowsAndData();
    for (int row = 0; row < std::ssize(m_entries); ++row)
        ShowRow(AddNumberedRow());
}

bool ModbusListCtrl::HasValue(const ModbusChannelInfo& entry, Column column) const
{
    const bool isCoil = m_direction == Direction::Write && entry.outputKind == ModbusOutputKind::Coil;
    const bool isFloat = entry.format == ModbusFormat::FLOAT;
    if (column == Type)
        return !isCoil;
    if (column == Sign)
        return !isCoil && !isFloat && (m_direction == Direction::Write || entry.format < ModbusFormat::MOD10_3);
    return !isFloat || (column != Minimum && column != Maximum);
}

void ModbusListCtrl::ShowRow(int row)
{
    for (int position = MarkColumn + 1; position < std::ssize(m_columns); ++position) {
        const Column column = m_columns[position];
        const ColumnLook look = LookOf(column);
        const bool hasValue = HasValue(m_entries[row], column);
        const QString shown = hasValue ? TextOf(m_entries[row], column) : NoValue;
        if (look.choices.isEmpty()) {
            SetCellEditable(row, position, hasValue && !m_readOnly);
            SetCellTextLimit(row, position, look.maxLength);
        } else {
            SetCellComboByText(row, position, hasValue && !m_readOnly, look.choices,
                               static_cast<int>(look.choices.size()), shown, true);
        }
        SetCellText(row, position, shown);
    }
}

void ModbusListCtrl::SetChoice(ModbusChannelInfo& entry, Column column, int choice) const
{
    if (!HasValue(entry, column))
        return;
    bool showsRawNumbers = entry.HasRawRange();
    if (column == Output) {
        entry.outputKind = static_cast<ModbusOutputKind>(choice);
    } else if (column == Sign) {
        entry.isSigned = choice != 0;
    } else if (const auto format = static_cast<ModbusFormat>(choice); format != entry.format) {
        entry.format = format;
        showsRawNumbers = true;
    }
    if (!HasValue(entry, Type))
        entry.format = ModbusFormat::INT;
    if (!HasValue(entry, Sign))
        entry.isSigned = false;
    if (showsRawNumbers)
        entry.SetRawRange();
}

void ModbusListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    SetChoice(m_entries.at(row), m_columns.at(column), index);
    ShowRow(row);
}

bool ModbusListCtrl::OnCellEditEnd(int row, int column, QString& typed)
{
    ModbusChannelInfo& entry = m_entries.at(row);
    const Column edited = m_columns.at(column);
    if (typed != TextOf(entry, edited) && CheckText(m_direction, edited, typed))
        SetText(entry, edited, typed);
    typed = TextOf(entry, edited);
    return true;
}

bool ModbusListCtrl::OnColumnClick(int position)
{
    if (m_readOnly)
        return false;
    const Column column = m_columns.at(position);
    const ColumnLook look = LookOf(column);
    const bool isLimit = column == Minimum || column == Maximum;
    const UiText caption = !isLimit ? look.heading : UiText(column == Minimum ? text::ModbusLow : text::ModbusHigh);
    if (column == Mark) {
        AskForMarks();
    } else if (!look.choices.isEmpty()) {
        if (const int choice = RunSelectionWindow(look.choices, caption); choice >= 0)
            ChangeMarked([&](ModbusChannelInfo& entry) { SetChoice(entry, column, choice); });
    } else if (const auto typed = ShowInputWindow({caption, look.maxLength});
               typed && CheckText(m_direction, column, *typed)) {
        ChangeMarked([&](ModbusChannelInfo& entry) {
            if (!isLimit || entry.format == ModbusFormat::INT)
                SetText(entry, column, *typed);
        });
    }
    return false;
}

void ModbusListCtrl::ChangeMarked(const std::function<void(ModbusChannelInfo&)>& change)
{
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsMarked(row)) {
            change(m_entries[row]);
            ShowRow(row);
        }
    }
}

void ModbusListCtrl::InsertChannels()
{
    CommitEdit();
    ModbusChannelInfo entry;
    if (m_entries.empty()) {
        entry.format = ModbusFormat::FLOAT;
        if (m_direction == Direction::Write)
            entry.address = FirstOutputAddress;
    } else {
        const ModbusChannelInfo& last = m_entries.back();
        entry = {.address = last.address + last.RegisterCount(), .format = last.format, .isSigned = last.isSigned};
    }
    DialogInsertChannels dialog(entry.address, static_cast<int>(entry.format), LookOf(Type).choices);
    if (dialog.DoModal() != IdOk)
        return;

    entry.address = dialog.address;
    entry.format = static_cast<ModbusFormat>(dialog.format);
    entry.isSigned &= HasValue(entry, Sign);
    entry.SetRawRange();
    int row = dialog.RowIn(*this);
    for (int made = 0; made < dialog.count; ++made, entry.address += entry.RegisterCount())
        m_entries.insert(m_entries.begin() + row++, entry);
    Fill();
}

void ModbusListCtrl::DeleteMarkedChannels()
{
    CommitEdit();
    EraseMarked(m_entries);
    Fill();
}
