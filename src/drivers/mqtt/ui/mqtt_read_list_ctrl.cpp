#include "drivers/mqtt/ui/mqtt_read_list_ctrl.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/ui/device_dialog.h"
#include "drivers/mqtt/ui/texts.h"
#include "workbench/dialogs/texts.h"

namespace {

using Column = MQTTReadListCtrl::Column;
using enum MQTTReadListCtrl::Column;

constexpr int MarkWidth = 48;
constexpr int NumberWidth = 52;
constexpr int NumberLength = 15;
constexpr int TimeoutLength = 6;
/// Of a topic or an item that is entered for all marked rows.
constexpr int SharedTextLength = 50;

constexpr Column Columns[] = {Name, Topic, Item, X1, Y1, X2, Y2, Decimals, Unit, Timeout};

struct ColumnLook {
    UiText heading;
    int width;
    int maxLength = 0;
};

ColumnLook LookOf(Column column)
{
    switch (column) {
    case Name:
        return {Format("ZELK %s", text::ScalingNameColumn), 90, MaxChannelTextLength};
    case Topic:
        return {text::TopicColumn, 275};
    case Item:
        return {text::ItemColumn, 150};
    case X1:
        return {"X1", NumberWidth, NumberLength};
    case Y1:
        return {"Y1", NumberWidth, NumberLength};
    case X2:
        return {"X2", NumberWidth, NumberLength};
    case Y2:
        return {"Y2", NumberWidth, NumberLength};
    case Decimals:
        return {"DP", 42};
    case Unit:
        return {text::Unit, 55, MaxChannelTextLength};
    default:
        return {text::TimeoutColumn, 70, TimeoutLength};
    }
}

/// Null for a column that holds no scaling point.
double MQTTChannelInfo::*ScalingField(Column column)
{
    constexpr std::array Fields = {&MQTTChannelInfo::x1, &MQTTChannelInfo::y1, &MQTTChannelInfo::x2,
                                   &MQTTChannelInfo::y2};
    return column >= X1 && column <= Y2 ? Fields[column - X1] : nullptr;
}

QString NumberText(double number)
{
    return FloatToString(static_cast<float>(number));
}

QStringList DecimalsChoices()
{
    return NumberTexts(0, MQTTChannelInfo::MaxDecimals);
}

QString TextOf(const MQTTChannelInfo& channel, Column column)
{
    switch (column) {
    case Name:
        return channel.name;
    case Topic:
        return channel.topic;
    case Item:
        return channel.item;
    case Decimals:
        return QString::number(channel.decimals);
    case Unit:
        return channel.unit;
    case Timeout:
        return QString::number(channel.timeout);
    default:
        return NumberText(channel.*ScalingField(column));
    }
}

} // namespace

MQTTReadListCtrl::MQTTReadListCtrl(MQTTChannels& channels, bool readOnly) : m_channels(channels), m_readOnly(readOnly)
{
    AddColumn("#", MarkWidth, Qt::AlignHCenter);
    for (const Column column : Columns)
        AddColumn(LookOf(column).heading, LookOf(column).width);
    FillChannelList();
}

void MQTTReadListCtrl::FillChannelList()
{
    const WaitCursor waitCursor;
    const QStringList choices = DecimalsChoices();
    DeleteAllRowsAndData();
    for (const MQTTChannelInfo& channel : m_channels) {
        const int row = AddNumberedRow();
        for (const Column column : Columns) {
            if (column == Decimals) {
                SetCellCombo(row, column, !m_readOnly, choices, static_cast<int>(choices.size()), 0);
            } else {
                SetCellEditable(row, column, !m_readOnly);
                SetCellTextLimit(row, column, LookOf(column).maxLength);
            }
            SetCellText(row, column, TextOf(channel, column));
        }
    }
}

bool MQTTReadListCtrl::TakeRow(int row)
{
    MQTTChannelInfo& channel = m_channels.at(row);
    channel.name = GetCellText(row, Name);
    channel.topic = GetCellText(row, Topic);
    channel.item = GetCellText(row, Item);
    channel.decimals = GetCellText(row, Decimals).toInt();
    channel.unit = GetCellText(row, Unit);
    bool allRight = true;
    channel.timeout = ParseIntValue(GetCellText(row, Timeout), &allRight);
    for (const Column column : {X1, Y1, X2, Y2}) {
        bool isNumber = true;
        // The cell shows six digits only, so an untouched one must not replace its number.
        if (const QString typed = GetCellText(row, column); typed != TextOf(channel, column))
            channel.*ScalingField(column) = ParseFloatValue(typed, &isNumber);
        allRight &= isNumber;
    }
    return allRight;
}

/// Names the last incomplete row, unless a row below it is wrong: then the first of those.
QString MQTTReadListCtrl::TakeRows()
{
    CommitEdit();
    QString fault;
    bool incompleteSeen = false;
    for (int row = GetItemCount() - 1; row >= 0; --row) {
        const bool isRight = TakeRow(row);
        const MQTTChannelInfo& channel = m_channels[row];
        incompleteSeen |= channel.name.isEmpty() || channel.topic.isEmpty() || channel.item.isEmpty();
        if (incompleteSeen && fault.isEmpty())
            fault = Format("%d: %s", row + 1, text::NotDefined);
        else if (!incompleteSeen && !isRight)
            fault = Format("%d: %s", row + 1, text::SyntaxError);
    }
    return fault;
}

bool MQTTReadListCtrl::ApplyListEdits()
{
    const QString fault = TakeRows();
    if (!fault.isEmpty())
        ServiceMessageText(fault);
    return fault.isEmpty();
}

void MQTTReadListCtrl::InsertChannels(int position, const MQTTChannels& added)
{
    m_channels.insert(m_channels.begin() + std::clamp(position, 0, GetItemCount()), added.begin(), added.end());
    FillChannelList();
}

void MQTTReadListCtrl::RemoveMarkedChannels()
{
    TakeRows();
    EraseMarked(m_channels);
    FillChannelList();
}

void MQTTReadListCtrl::RemoveAllChannels()
{
    m_channels.clear();
    FillChannelList();
}

MQTTChannels MQTTReadListCtrl::MarkedOrAllChannels() const
{
    MQTTChannels marked;
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsMarked(row))
            marked.push_back(m_channels.at(row));
    }
    return marked.empty() ? m_channels : marked;
}

std::optional<QString> MQTTReadListCtrl::AskForCellText(Column column) const
{
    if (column == Decimals) {
        const int choice = RunSelectionWindow(DecimalsChoices());
        return choice >= 0 ? std::optional(QString::number(choice)) : std::nullopt;
    }
    const ColumnLook look = LookOf(column);
    const UiText caption = column == Name ? UiText() : look.heading;
    const QString typed = ShowInputWindow({caption, look.maxLength ? look.maxLength : SharedTextLength}).value_or("");
    if (typed.isEmpty())
        return std::nullopt;
    if (!ScalingField(column))
        return typed;
    bool isNumber = true;
    if (const double number = ParseFloatValue(typed, &isNumber); isNumber)
        return NumberText(number);
    BeepDefault();
    return std::nullopt;
}

bool MQTTReadListCtrl::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    if (column == MarkColumn) {
        AskForMarks();
    } else if (const std::optional<QString> shared = AskForCellText(static_cast<Column>(column))) {
        for (int row = 0; row < GetItemCount(); ++row) {
            if (IsMarked(row))
                SetCellText(row, column, *shared);
        }
    }
    ApplyListEdits();
    return false;
}
