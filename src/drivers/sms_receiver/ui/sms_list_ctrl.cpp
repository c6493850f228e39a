#include "drivers/sms_receiver/ui/sms_list_ctrl.h"

#include "common/busy.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "drivers/kit/device_channels.h"
#include "drivers/sms_receiver/ui/texts.h"
#include "toolkit/controls/ui_text.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/texts.h"

namespace {

using Column = SMSListCtrl::Column;
using enum SMSListCtrl::Column;

constexpr int MarkWidth = 50;
constexpr int SearchLength = 20;
constexpr int NumberLength = 8;

struct ColumnLook {
    Column column;
    UiText heading;
    int width;
    int maxLength = 0;
    QStringList choices = {};
};

const std::vector<ColumnLook>& Columns()
{
    static const std::vector<ColumnLook> columns{
        {Name, text::ScalingNameColumn, 70, MaxChannelTextLength},
        {SenderId, text::SenderId, 90, SearchLength},
        {SearchText, text::SearchText, 90, SearchLength},
        {Count, text::SearchCount, 50, 2},
        {Start, text::Start, 50, 3},
        {Length, text::Length, 54, 2},
        {X1, "X1", 46, NumberLength},
        {Y1, "Y1", 46, NumberLength},
        {X2, "X2", 46, NumberLength},
        {Y2, "Y2", 46, NumberLength},
        {Unit, text::Unit, 60, MaxChannelTextLength},
        {Decimals, text::Decimals, 42, 0, NumberTexts(0, SMSDRVChannelInfo::MaxDecimals)},
        {Difference, "Diff.", 70, 0, {"---", "Diff / h", "Diff / d"}},
    };
    return columns;
}

/// One of these is null for each column but the two with choices.
struct CellField {
    QString* text = nullptr;
    int* integer = nullptr;
    float* number = nullptr;
};

CellField FieldOf(SMSDRVChannelInfo& channel, Column column)
{
    switch (column) {
    case Name:
        return {.text = &channel.name};
    case SenderId:
        return {.text = &channel.senderId};
    case SearchText:
        return {.text = &channel.searchText};
    case Unit:
        return {.text = &channel.unit};
    case Count:
        return {.integer = &channel.count};
    case Start:
        return {.integer = &channel.start};
    case Length:
        return {.integer = &channel.length};
    // As in all tables with these headings, X1 to Y1 is the raw range.
    case X1:
        return {.number = &channel.x1};
    case Y1:
        return {.number = &channel.x2};
    case X2:
        return {.number = &channel.y1};
    case Y2:
        return {.number = &channel.y2};
    default:
        return {};
    }
}

QString TextOf(const CellField& field)
{
    if (field.text)
        return *field.text;
    return field.integer ? QString::number(*field.integer) : FloatToString(*field.number);
}

void Store(const CellField& field, const QString& typed)
{
    // A number that is shown with fewer digits keeps them all.
    if (typed == TextOf(field))
        return;
    if (field.text)
        *field.text = typed;
    else if (field.integer)
        *field.integer = std::max(ParseIntValue(typed), 0);
    else
        *field.number = static_cast<float>(ParseFloatValue(typed));
}

} // namespace

SMSListCtrl::SMSListCtrl(std::vector<SMSDRVChannelInfo>& channels, bool readOnly)
    : m_channels(channels), m_readOnly(readOnly)
{
    AddColumn("#", MarkWidth, Qt::AlignHCenter);
    for (const ColumnLook& look : Columns())
        AddColumn(look.heading, look.width);
    numberColumns = {Count, Start, Length, X1, Y1, X2, Y2};
    Fill();
}

void SMSListCtrl::Fill()
{
    const WaitCursor waitCursor;
    DeleteAllRowsAndData();
    for (SMSDRVChannelInfo& channel : m_channels) {
        const int row = AddNumberedRow();
        for (const ColumnLook& look : Columns()) {
            if (!look.choices.isEmpty()) {
                const int choice =
                    look.column == Decimals ? channel.decimals : static_cast<int>(channel.differenceMode);
                SetCellCombo(row, look.column, !m_readOnly, look.choices, static_cast<int>(look.choices.size()),
                             choice);
                SetCellText(row, look.column, look.choices.value(choice));
                continue;
            }
            SetCellEditable(row, look.column, !m_readOnly);
            SetCellTextLimit(row, look.column, look.maxLength);
            SetCellText(row, look.column, TextOf(FieldOf(channel, look.column)));
        }
    }
}

void SMSListCtrl::ReadBack()
{
    CommitEdit();
    for (int row = 0; row < GetItemCount(); ++row) {
        SMSDRVChannelInfo& channel = m_channels.at(row);
        for (const ColumnLook& look : Columns()) {
            const QString typed = GetCellText(row, look.column);
            const int choice = std::max(static_cast<int>(look.choices.indexOf(typed)), 0);
            if (look.choices.isEmpty())
                Store(FieldOf(channel, look.column), typed);
            else if (look.column == Decimals)
                channel.decimals = choice;
            else
                channel.differenceMode = static_cast<SMSDifferenceMode>(choice);
        }
    }
}

void SMSListCtrl::InsertChannels(int position, int count)
{
    ReadBack();
    const int row = position >= 0 && position < GetItemCount() ? position : GetItemCount();
    m_channels.insert(m_channels.begin() + row, std::max(count, 0), {});
    Fill();
}

void SMSListCtrl::DeleteMarkedChannels()
{
    ReadBack();
    EraseMarked(m_channels);
    Fill();
}
