#include "drivers/cards/ui/card_channel_list.h"

#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/cards/texts.h"
#include "engine/devices/texts.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "workbench/texts.h"

namespace {

constexpr int LeastRowHeight = 18;
constexpr int VisibleChoices = 14;
constexpr int MostAveragedReadings = 100;
constexpr Color CurrentInputColor{0x00FFFF};
constexpr Color NumberColor{0xE0E0E0};
constexpr Color Black{0x000000};

QStringList LabelsOf(const MeasuringChoices& choices)
{
    QStringList labels;
    for (const MeasuringChoice& choice : choices)
        labels += choice.label;
    return labels;
}

QStringList AveragingTexts()
{
    QStringList texts{LoadResourceText(text::Off)};
    for (int count = 1; count <= MostAveragedReadings; ++count)
        texts += QString::number(count);
    return texts;
}

} // namespace

CardChannelList::CardChannelList(const CardFamily& family, Card& card, bool readOnly)
    : m_family(family), m_card(card), m_readOnly(readOnly)
{
    keyboardNavigation = true;
    SetRowHeight(LeastRowHeight);
    AddColumns();
    AddRows();
}

void CardChannelList::AddColumns()
{
    const auto add = [this](Column column, const QString& heading, int width) {
        m_columns.push_back(column);
        AddColumn(heading, width, Qt::AlignHCenter);
    };
    add(Column::Mark, "#", 60);
    add(Column::Channel, LoadResourceText(text::Channel), 60);
    add(Column::Function, LoadResourceText(text::ScriptModeColumn), 90);
    add(Column::Range, LoadResourceText(text::DownloadRangeColumn), 90);
    add(Column::Time, "CYCLES", 80);
    if (m_family.options.Has(CardOption::Averaging))
        add(Column::Averaging, "Filter", 50);
    if (m_family.options.Has(CardOption::Delay))
        add(Column::Delay, "Delay", 50);
    add(Column::OffsetCompensation, "OC", 30);
    if (m_family.options.Has(CardOption::DryCircuit))
        add(Column::DryCircuit, "DC", 30);
}

void CardChannelList::AddRows()
{
    for (const CardChannel& channel : m_card.channels) {
        const int row = AddNumberedRow();
        EnableCellCheck(row, MarkColumn, !m_readOnly);
        if (channel.isCurrentInput) {
            SetCellCheck(row, MarkColumn, ListCellInfo::NoCheckBox);
            SetCellTextColors(row, MarkColumn, {}, Black, CurrentInputColor);
        }
        SetCellTextColors(row, PositionOf(Column::Channel), QString::number(channel.number), Black, NumberColor);
        RefreshRow(row);
    }
}

int CardChannelList::PositionOf(Column column) const
{
    const auto found = std::ranges::find(m_columns, column);
    return found == m_columns.end() ? -1 : static_cast<int>(found - m_columns.begin());
}

void CardChannelList::RefreshAll()
{
    for (int row = 0; row < GetItemCount(); ++row)
        RefreshRow(row);
}

void CardChannelList::RefreshRow(int row)
{
    const CardChannel& channel = m_card.channels[row];
    ShowChoices(row, Column::Function, ChoicesOf(channel, Column::Function), channel.function);
    ShowChoices(row, Column::Range, ChoicesOf(channel, Column::Range), channel.range);
    ShowChoices(row, Column::Time, ChoicesOf(channel, Column::Time), channel.time);
    ShowChoices(row, Column::Averaging, ChoicesOf(channel, Column::Averaging), channel.averaging);
    ShowCheck(row, Column::OffsetCompensation, HasCheck(channel, Column::OffsetCompensation),
              channel.offsetCompensation);
    ShowCheck(row, Column::DryCircuit, HasCheck(channel, Column::DryCircuit), channel.dryCircuit);
    if (const int delay = PositionOf(Column::Delay); delay >= 0) {
        SetCellText(row, delay, channel.IsMeasured() ? Format("%g", channel.delay) : QString());
        SetCellEditable(row, delay, channel.IsMeasured() && !m_readOnly);
    }
}

void CardChannelList::ShowChoices(int row, Column column, const QStringList& choices, int index)
{
    const int position = PositionOf(column);
    if (position < 0)
        return;
    SetCellCombo(row, position, !choices.isEmpty(), choices, VisibleChoices, index);
    EnableCellDropDown(row, position, !m_readOnly);
    if (choices.isEmpty())
        SetCellText(row, position, {});
}

void CardChannelList::ShowCheck(int row, Column column, bool offered, bool checked)
{
    const int position = PositionOf(column);
    SetCellCheck(row, position, offered ? checked : ListCellInfo::NoCheckBox);
    EnableCellCheck(row, position, !m_readOnly);
}

QStringList CardChannelList::ChoicesOf(const CardChannel& channel, Column column) const
{
    const MeasuringFunction& function = m_family.FunctionOf(channel);
    switch (column) {
    case Column::Function: {
        QStringList names;
        for (const MeasuringFunction& offered : m_family.FunctionsOf(channel))
            names += offered.name;
        return names;
    }
    case Column::Range:
        return LabelsOf(function.ranges);
    case Column::Time:
        return LabelsOf(function.times);
    case Column::Averaging:
        return function.hasAveraging ? AveragingTexts() : QStringList();
    default:
        return {};
    }
}

bool CardChannelList::HasCheck(const CardChannel& channel, Column column) const
{
    const MeasuringFunction& function = m_family.FunctionOf(channel);
    if (column == Column::OffsetCompensation)
        return function.hasOffsetCompensation;
    return column == Column::DryCircuit && function.hasDryCircuit && function.hasDryCircuit(channel);
}

bool CardChannelList::Choose(int row, Column column, int index)
{
    CardChannel& channel = m_card.channels[row];
    if (column == Column::Function)
        return ChooseFunction(m_family, m_card, row, index);
    if (column == Column::Range) {
        channel.range = index;
        // Its box is gone.
        channel.dryCircuit = channel.dryCircuit && HasCheck(channel, Column::DryCircuit);
    } else if (column == Column::Time)
        channel.time = index;
    else if (column == Column::Averaging)
        channel.averaging = index;
    return true;
}

void CardChannelList::AfterEdit(bool refused)
{
    SkipSenseChannels(m_family, m_card);
    RefreshAll();
    if (refused)
        ServiceMessage(text::FourWireInFirstHalf);
}

void CardChannelList::OnCellChoiceSelected(int row, int column, int index)
{
    AfterEdit(!Choose(row, m_columns[column], index));
}

void CardChannelList::OnCellCheckChanged(int row, int column, bool checked)
{
    if (m_columns[column] == Column::OffsetCompensation)
        m_card.channels[row].offsetCompensation = checked;
    else if (m_columns[column] == Column::DryCircuit)
        m_card.channels[row].dryCircuit = checked;
}

bool CardChannelList::OnCellEditEnd(int row, int, QString& typed)
{
    m_card.channels[row].delay = static_cast<float>(std::max(ParseFloatValue(typed), 0.0));
    typed = Format("%g", m_card.channels[row].delay);
    return true;
}

// A column of all marked rows

bool CardChannelList::OnColumnClick(int column)
{
    if (m_readOnly)
        return false;
    CommitEdit();
    if (column == MarkColumn)
        AskForMarks();
    else if (m_columns[column] != Column::Channel && !m_card.channels.empty())
        SetColumnOfMarked(m_columns[column]);
    return false;
}

std::vector<int> CardChannelList::MarkedVoltageRows() const
{
    std::vector<int> rows;
    for (int row = 0; row < GetItemCount(); ++row) {
        if (IsMarked(row) && !m_card.channels[row].isCurrentInput)
            rows.push_back(row);
    }
    return rows;
}

void CardChannelList::SetColumnOfMarked(Column column)
{
    const std::vector<int> rows = MarkedVoltageRows();
    if (column == Column::Delay)
        return SetDelayOfMarked(rows);
    if (column != Column::OffsetCompensation && column != Column::DryCircuit)
        return SetChoiceOfMarked(column, rows);
    const std::optional<bool> on = RunCheckDialog();
    if (!on)
        return;
    if (column == Column::DryCircuit && m_family.options.Has(CardOption::DryCircuitsTogether)) {
        for (CardChannel& channel : m_card.channels)
            channel.dryCircuit = false;
    }
    for (const int row : rows) {
        if (HasCheck(m_card.channels[row], column))
            OnCellCheckChanged(row, PositionOf(column), *on);
    }
    RefreshAll();
}

void CardChannelList::SetChoiceOfMarked(Column column, const std::vector<int>& rows)
{
    const CardChannel reference = m_card.channels[rows.empty() ? 0 : rows.front()];
    const QStringList choices = ChoicesOf(reference, column);
    const int index = choices.isEmpty() ? -1 : RunSelectionWindow(choices, GetColumnHeading(PositionOf(column)));
    if (index < 0)
        return;
    bool refused = false;
    for (const int row : rows) {
        const CardChannel& channel = m_card.channels[row];
        const bool fits = column == Column::Averaging ? m_family.FunctionOf(channel).hasAveraging
                                                      : channel.function == reference.function;
        if (column == Column::Function || fits)
            refused = !Choose(row, column, index) || refused;
    }
    AfterEdit(refused);
}

void CardChannelList::SetDelayOfMarked(const std::vector<int>& rows)
{
    const std::optional<QString> typed = ShowInputWindow({text::InputNewValue});
    if (!typed || typed->isEmpty())
        return;
    bool isNumber = true;
    const double delay = ParseFloatValue(*typed, &isNumber);
    if (!isNumber)
        return BeepDefault();
    for (const int row : rows) {
        if (m_card.channels[row].IsMeasured())
            m_card.channels[row].delay = static_cast<float>(std::max(delay, 0.0));
    }
    RefreshAll();
}
