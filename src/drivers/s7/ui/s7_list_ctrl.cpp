#include "drivers/s7/ui/s7_list_ctrl.h"

#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/texts.h"
#include "drivers/kit/ui/insert_channels_dialog.h"
#include "drivers/s7/ui/texts.h"
#include "engine/texts.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/texts.h"

namespace {

using Column = ItemColumn<S7ChannelInfo>;
using Kind = ItemColumnLook::Kind;

constexpr int TagLength = 50;
constexpr int NumberLength = 10;

QStringList AreaNames()
{
    return {LoadResourceText(text::S7Inputs), LoadResourceText(text::S7Outputs), "M", "D"};
}

QStringList TypeNames()
{
    return {"BIT", "SBYTE", "BYTE", "INT", "WORD", "LONG", "DWORD", "REAL", "LONGS24", "STRING"};
}

template <class Value>
Column ChoiceColumn(const UiText& heading, int width, const QStringList& names, Value S7ChannelInfo::*field)
{
    return {{heading, width, Kind::Choice, 0, names},
            [=](const S7ChannelInfo& channel) { return names.value(static_cast<int>(channel.*field)); },
            [=](S7ChannelInfo& channel, const QString& chosen) {
                if (const qsizetype index = names.indexOf(chosen); index >= 0)
                    channel.*field = static_cast<Value>(index);
                return true;
            }};
}

/// A whole number, in the channels that have it.
Column IntColumn(const UiText& heading, int width, int digits, int S7ChannelInfo::*field,
                 const std::function<bool(const S7ChannelInfo&)>& hasIt)
{
    return {{heading, width, Kind::Number, digits},
            [=](const S7ChannelInfo& channel) { return hasIt(channel) ? QString::number(channel.*field) : ""; },
            [=](S7ChannelInfo& channel, const QString& typed) {
                bool isNumber = true;
                const int number = ParseIntValue(typed, &isNumber);
                if (isNumber && hasIt(channel))
                    channel.*field = std::max(number, 0);
                return isNumber || !hasIt(channel);
            }};
}

Column FloatColumn(const char* heading, float S7ChannelInfo::*field)
{
    return {{heading, 60, Kind::Number, NumberLength},
            [=](const S7ChannelInfo& channel) { return FloatToString(channel.*field); },
            [=](S7ChannelInfo& channel, const QString& typed) {
                bool isNumber = true;
                const double number = ParseFloatValue(typed, &isNumber);
                if (isNumber)
                    channel.*field = static_cast<float>(number);
                return isNumber;
            }};
}

Column TextColumn(const UiText& heading, int width, int length, QString S7ChannelInfo::*field)
{
    return {{heading, width, Kind::Text, length},
            [=](const S7ChannelInfo& channel) { return channel.*field; },
            [=](S7ChannelInfo& channel, const QString& typed) {
                channel.*field = typed;
                return true;
            }};
}

std::vector<Column> ColumnsOf(S7ListCtrl::Direction direction)
{
    constexpr int BlockDigits = 5;
    constexpr int AddressDigits = 6;
    constexpr int BitOrLengthDigits = 3;
    std::vector<Column> columns = {
        ChoiceColumn("Group", 55, AreaNames(), &S7ChannelInfo::area),
        IntColumn("DB", 50, BlockDigits, &S7ChannelInfo::dataBlock,
                  [](const S7ChannelInfo& channel) { return channel.area == S7Area::DataBlock; }),
        IntColumn(text::InterfaceAddress, 65, AddressDigits, &S7ChannelInfo::address,
                  [](const S7ChannelInfo&) { return true; }),
        ChoiceColumn(text::GridType, 85, TypeNames(), &S7ChannelInfo::type),
        IntColumn("N", 40, BitOrLengthDigits, &S7ChannelInfo::bitOrLength, &S7ChannelInfo::HasBitOrLength),
        FloatColumn("X1", &S7ChannelInfo::x1),
        FloatColumn("Y1", &S7ChannelInfo::y1),
        FloatColumn("X2", &S7ChannelInfo::x2),
        FloatColumn("Y2", &S7ChannelInfo::y2),
        TextColumn(text::Tag, 110, TagLength, &S7ChannelInfo::tag),
    };
    if (direction == S7ListCtrl::Direction::Write) {
        columns.push_back(ChoiceColumn(text::Output, 80, {"Analog", "Digital"}, &S7ChannelInfo::isDigitalOutput));
        return columns;
    }
    columns.push_back(TextColumn(text::Unit, 55, MaxChannelTextLength, &S7ChannelInfo::unit));
    columns.push_back(
        ChoiceColumn(text::Decimals, 45, NumberTexts(0, S7ChannelInfo::MaxDecimals), &S7ChannelInfo::decimals));
    columns.push_back({{text::TriggerTypeColumn, 60, Kind::Check, 0, {}, false},
                       [](const S7ChannelInfo& channel) { return channel.trigger ? "1" : ""; },
                       [](S7ChannelInfo& channel, const QString& state) {
                           channel.trigger = !state.isEmpty();
                           return true;
                       }});
    return columns;
}

} // namespace

S7ListCtrl::S7ListCtrl(Direction direction, S7Channels& channels, bool readOnly)
    : OPCItemListOf(channels, ColumnsOf(direction), readOnly), m_readOnly(readOnly)
{
}

bool S7ListCtrl::CanEditCell(int row, int column)
{
    if (row < 0 || row >= ItemCount())
        return true;
    const S7ChannelInfo& channel = Items()[row];
    return column == BlockCell ? channel.area == S7Area::DataBlock
                               : column != BitOrLengthCell || channel.HasBitOrLength();
}

void S7ListCtrl::ShowCell(int row, int column)
{
    SetCellText(row, column, TextOf(row, column - MarkColumn - 1));
}

void S7ListCtrl::ShowDependentCells(int row)
{
    ShowCell(row, BlockCell);
    ShowCell(row, BitOrLengthCell);
}

void S7ListCtrl::OnCellChoiceSelected(int row, int column, int index)
{
    // The other cells may hold what was typed and not taken over yet.
    S7ChannelInfo& channel = Items()[row];
    if (column == AreaCell && channel.area != static_cast<S7Area>(index)) {
        channel.area = static_cast<S7Area>(index);
        channel.dataBlock = 0;
        ShowCell(row, BlockCell);
    } else if (column == TypeCell && channel.type != static_cast<S7DataType>(index)) {
        channel.type = static_cast<S7DataType>(index);
        channel.bitOrLength = 0;
        ShowCell(row, BitOrLengthCell);
    }
}

bool S7ListCtrl::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    if (column == AreaCell || column == TypeCell) {
        ChooseForMarked(column);
        return false;
    }
    OPCItemListOf::OnColumnClick(column);
    for (int row = 0; row < GetItemCount(); ++row)
        ShowDependentCells(row);
    return false;
}

void S7ListCtrl::ChooseForMarked(int column)
{
    ApplyListEdits();
    const QStringList names = column == AreaCell ? AreaNames() : TypeNames();
    const int choice = RunSelectionWindow(names);
    for (int row = 0; choice >= 0 && row < GetItemCount(); ++row) {
        if (!IsMarked(row))
            continue;
        const int block = Items()[row].dataBlock;
        OnCellChoiceSelected(row, column, choice);
        Items()[row].dataBlock = block;
        SetCellText(row, column, names[choice]);
        ShowDependentCells(row);
    }
}

void S7ListCtrl::InsertChannels()
{
    ApplyListEdits();
    S7ChannelInfo added{.dataBlock = 0, .type = S7DataType::Int};
    if (ItemCount() > 0) {
        const S7ChannelInfo& last = Items().back();
        added.address = last.address + S7DataTypeSize(last.type);
        added.type = last.type;
        added.dataBlock = last.dataBlock;
    }
    DialogInsertChannels dialog(added.address, static_cast<int>(added.type), TypeNames());
    if (dialog.DoModal() != IdOk)
        return;
    const int row = dialog.RowIn(*this);
    if (row > 0)
        added.area = Items()[row - 1].area;
    added.type = static_cast<S7DataType>(dialog.format);
    S7Channels channels(dialog.count, added);
    for (int position = 0; position < dialog.count; ++position)
        channels[position].address = dialog.address + position * S7DataTypeSize(added.type);
    Insert(row, channels);
}
