#include "drivers/mx_mw/setup/mx_setup_editing.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "common/prompts.h"
#include "drivers/mx_mw/texts.h"
#include "engine/devices/texts.h"

#include <cmath>

namespace {

using Column = MXColumn;
using Cell = SetupCell;
using Row = MXSetupEditing::Row;

constexpr int MostDecimals = 4;
constexpr double LargestRaw = 30000;
constexpr int MostDelay = 3600;
constexpr int TypedLength = 50;

const QStringList RelayKinds{"Alarm", "ZELK", "Fail", "Error", "Media"};
const QStringList AlarmRelayActions{"Energ/Non-Hold", "Energize/Hold", "De-Energ/Non-Hold", "De-Energ/Hold"};
const QStringList ProgramRelayActions{"Energize", "De-Energize"};
const QStringList FilterChoices{"0", "5", "10", "20", "25", "40", "50", "100"};
const QStringList BurnoutChoices{"OFF", "UP", "DOWN"};
const QStringList OutputChoices{"Hold", "Preset"};

QStringList Numbers(int first, int last)
{
    QStringList numbers;
    for (int number = first; number <= last; ++number)
        numbers += QString::number(number);
    return numbers;
}

QStringList AlarmTypes(bool isMW100)
{
    const QStringList types{LoadResourceText(text::Off), "H", "L", "DH", "DL", "RH", "RL", "TH", "TL"};
    return isMW100 ? types : types.first(3);
}

QStringList JunctionTypes()
{
    return {LoadResourceText(text::JunctionInternal), LoadResourceText(text::JunctionExternal)};
}

Cell TypedCell(const QString& text)
{
    return Cell::MakeText(text, true, TypedLength);
}

Cell NumberCell(double value)
{
    return TypedCell(QString::number(value, 'g'));
}

/// An entry that a damaged file names may not exist.
Cell ChoiceAt(const QStringList& choices, int position)
{
    return Cell::MakeChoice(choices.value(position), choices);
}

int PositionIn(const QStringList& choices, const QString& value)
{
    return std::max<int>(static_cast<int>(choices.indexOf(value)), 0);
}

// A channel's mode

bool IsForeign(const Row& row)
{
    return !row.channel.foreignLine.isEmpty();
}

bool IsOn(const Row& row)
{
    return row.values.mode != MXMode::Skip && !IsForeign(row);
}

QStringList ModeNames(const Row& row)
{
    QStringList names;
    for (const MXMode mode : MXModes(row.values.module))
        names += MXModeName(mode);
    return names;
}

QStringList RangeNames(const Row& row)
{
    QStringList names;
    for (const MXRange& range : MXRanges(row.values.mode, row.values.module))
        names += range.name;
    return names;
}

void TakeRangeLimits(MXSetupRow& row)
{
    if (row.mode == MXMode::Skip)
        return;
    const MXRange& range = row.Range();
    row.spanLow = row.scaleLow = range.low;
    row.spanHigh = row.scaleHigh = range.high;
    row.scaleDecimals = range.decimals;
}

// Limits

/// Lowers the decimals until both limits fit the unit's integers.
void FitDecimalPoint(MXSetupRow& row)
{
    const double largest = std::max(std::abs(row.scaleLow), std::abs(row.scaleHigh));
    while (row.scaleDecimals > 0 && largest * PowerOfTenInt(row.scaleDecimals) > LargestRaw)
        --row.scaleDecimals;
    row.scaleLow = std::clamp(row.scaleLow, -LargestRaw, LargestRaw);
    row.scaleHigh = std::clamp(row.scaleHigh, -LargestRaw, LargestRaw);
}

/// One that the unit cannot hold, on whichever side, becomes the widest on its own.
double ScaleLimit(const MXSetupRow& row, double value, bool isLow)
{
    const double most = LargestRaw / PowerOfTenInt(row.scaleDecimals);
    if (std::abs(value) <= most)
        return value;
    return isLow ? -most : most;
}

/// A scale may fall.
std::pair<double, double> LimitsOf(const MXSetupRow& row)
{
    const auto [low, high] =
        row.isScaled ? std::minmax(row.scaleLow, row.scaleHigh) : std::minmax(row.spanLow, row.spanHigh);
    return {low, high};
}

double ClampToSpan(const MXSetupRow& row, double value)
{
    const auto [low, high] = LimitsOf(row);
    return std::clamp(value, low, high);
}

/// The alarm must be able to end within the span.
double LimitHysteresis(const MXSetupRow& row, const MXSetupRow::Alarm& alarm, double hysteresis)
{
    constexpr int High = 1;
    constexpr int Low = 2;
    const auto [low, high] = LimitsOf(row);
    if (alarm.type == High)
        hysteresis = std::min(hysteresis, alarm.value - low);
    else if (alarm.type == Low)
        hysteresis = std::min(hysteresis, high - alarm.value);
    return std::max(hysteresis, 0.0);
}

int LevelOf(int column)
{
    return (column - Column::FirstLevel) / Column::ColumnsPerLevel;
}

int PartOf(int column)
{
    return (column - Column::FirstLevel) % Column::ColumnsPerLevel;
}

QString Joined(const std::vector<unsigned>& relays)
{
    QStringList numbers;
    for (const unsigned relay : relays)
        numbers += QString::number(relay);
    return numbers.join(',');
}

// Pages without channels

Cell MathCell(const MXMathChannelInfo& channel, int column)
{
    switch (column) {
    case Column::On:
        return Cell::MakeCheck(channel.on, true);
    case Column::Expression:
        return Cell::MakeText(channel.expression, true);
    case Column::MathDecimals:
        return ChoiceAt(Numbers(0, MostDecimals), channel.decimals);
    case Column::Low:
        return NumberCell(channel.spanLow);
    case Column::High:
        return NumberCell(channel.spanHigh);
    default:
        return TypedCell(channel.unit);
    }
}

void SetMathCell(MXMathChannelInfo& channel, int column, const QString& value)
{
    switch (column) {
    case Column::On:
        channel.on = value == "1";
        return;
    case Column::Expression:
        channel.expression = value;
        return;
    case Column::MathDecimals:
        channel.decimals = value.toInt();
        return;
    case Column::Low:
        channel.spanLow = ParseFloatValue(value);
        return;
    case Column::High:
        channel.spanHigh = ParseFloatValue(value);
        return;
    default:
        channel.unit = value;
    }
}

void SetExtrasCell(Row& row, int column, const QString& value)
{
    MXSetupRow& values = row.values;
    switch (column) {
    case Column::Tag:
        row.channel.tag = value;
        return;
    case Column::Comment:
        row.channel.comment = value;
        return;
    case Column::Filter:
        values.filter = PositionIn(FilterChoices, value);
        return;
    case Column::Burnout:
        values.burnout = PositionIn(BurnoutChoices, value);
        return;
    case Column::JunctionType:
        values.junctionType = PositionIn(JunctionTypes(), value);
        return;
    case Column::JunctionVoltage:
        values.junctionVoltage = TruncateToInt(ParseFloatValue(value));
        return;
    case Column::PowerOn:
        values.powerOnChoice = PositionIn(OutputChoices, value);
        return;
    case Column::Error:
        values.errorChoice = PositionIn(OutputChoices, value);
        return;
    default:
        if (const double preset = ParseFloatValue(value); preset >= values.Range().low && preset <= values.Range().high)
            values.preset = preset;
    }
}

} // namespace

MXSetupEditing::MXSetupEditing(MXSetupData& setup)
    : m_setup(setup), m_mathChannels(setup.mathChannels), m_constants(setup.constants)
{
    for (std::size_t position = 0; position < setup.channels.size(); ++position) {
        const MXSetupChannelInfo& channel = setup.channels[position];
        const MXModuleKind module = setup.ModuleOfChannel(channel.channel);
        if (module == MXModuleKind::None)
            continue;
        m_rows.push_back({MXMakeSetupRow(channel, module), channel, position});
        if (module == MXModuleKind::DigitalOutputs)
            m_relays += QString::number(channel.channel);
    }
}

int MXSetupEditing::RowCount(MXPage page) const
{
    return static_cast<int>(page == MXPage::Math        ? m_mathChannels.size()
                            : page == MXPage::Constants ? m_constants.size()
                                                        : m_rows.size());
}

// What is shown

SetupCell MXSetupEditing::Cell(MXPage page, int row, int column) const
{
    switch (page) {
    case MXPage::Input:
        return InputCell(m_rows[row], column);
    case MXPage::Alarms:
        return AlarmCell(m_rows[row], column);
    case MXPage::Extras:
        return ExtrasCell(m_rows[row], column);
    case MXPage::Math:
        return MathCell(m_mathChannels[row], column);
    default:
        return NumberCell(m_constants[row]);
    }
}

SetupCell MXSetupEditing::InputCell(const Row& row, int column) const
{
    const MXSetupRow& values = row.values;
    if (values.IsRelay()) {
        if (column == Column::Mode)
            return ChoiceAt(IsMW100() ? RelayKinds : RelayKinds.first(4), values.relayKind);
        const bool hasActions = column == Column::Range && (values.relayKind == 0 || values.relayKind == 1);
        return hasActions
                   ? ChoiceAt(values.relayKind == 0 ? AlarmRelayActions : ProgramRelayActions, values.relayAction)
                   : SetupCell();
    }
    if (column == Column::Mode)
        return Cell::MakeChoice(IsForeign(row) ? "?" : MXModeName(values.mode), ModeNames(row));
    if (!IsOn(row))
        return {};
    const bool hasJunction = values.mode == MXMode::RemoteJunction;
    const bool isScaled = values.IsInput() && values.isScaled;
    const auto scaleCell = [&](double value) {
        return isScaled ? TypedCell(QString::number(value, 'f', values.scaleDecimals)) : SetupCell();
    };
    switch (column) {
    case Column::Range: {
        SetupCell cell = ChoiceAt(RangeNames(row), values.range);
        cell.editable = values.module != MXModuleKind::DigitalInputs24V;
        return cell;
    }
    case Column::SpanMin:
        return NumberCell(values.spanLow);
    case Column::SpanMax:
        return NumberCell(values.spanHigh);
    case Column::Scaling:
        return values.IsInput() ? Cell::MakeCheck(values.isScaled, !hasJunction) : SetupCell();
    case Column::Decimals:
        return isScaled ? ChoiceAt(Numbers(0, MostDecimals), values.scaleDecimals) : SetupCell();
    case Column::ScaleMin:
        return scaleCell(values.scaleLow);
    case Column::ScaleMax:
        return scaleCell(values.scaleHigh);
    case Column::Unit:
        return isScaled ? TypedCell(values.unit) : SetupCell();
    case Column::Delta:
        return values.IsInput() && !hasJunction ? Cell::MakeCheck(values.delta, true) : SetupCell();
    default: {
        const bool hasReference = values.IsInput() ? values.delta || hasJunction : values.mode == MXMode::Transmit;
        return hasReference ? ChoiceAt(Numbers(1, MXLastChannel), values.reference) : SetupCell();
    }
    }
}

SetupCell MXSetupEditing::AlarmCell(const Row& row, int column) const
{
    if (!row.values.IsInput() || !IsOn(row))
        return {};
    if (column == Column::Delay)
        return TypedCell(QString::number(row.values.alarmDelay));
    const int level = LevelOf(column);
    const MXSetupRow::Alarm& alarm = row.values.alarms.at(level);
    if (PartOf(column) == Column::AlarmType)
        return ChoiceAt(AlarmTypes(IsMW100()), alarm.type);
    if (alarm.type == 0)
        return {};
    if (PartOf(column) == Column::Relays) {
        const QString relays = Joined(row.channel.alarms[level].relays);
        return m_relays.isEmpty() ? Cell::MakeText(relays, false)
                                  : SetupCell{Cell::Kind::Selection, relays, m_relays, true};
    }
    return NumberCell(PartOf(column) == Column::AlarmValue ? alarm.value : alarm.hysteresis);
}

SetupCell MXSetupEditing::ExtrasCell(const Row& row, int column) const
{
    const MXSetupRow& values = row.values;
    if (values.IsRelay() || !IsOn(row))
        return {};
    if (!values.IsInput()) {
        if (column == Column::PowerOn)
            return ChoiceAt(OutputChoices, values.powerOnChoice);
        if (column == Column::Error)
            return ChoiceAt(OutputChoices, values.errorChoice);
        return column == Column::Preset ? NumberCell(values.preset) : SetupCell();
    }
    switch (column) {
    case Column::Tag:
        return TypedCell(row.channel.tag);
    case Column::Comment:
        return IsMW100() ? SetupCell() : TypedCell(row.channel.comment);
    case Column::Filter:
        return ChoiceAt(FilterChoices, values.filter);
    case Column::Burnout:
        return ChoiceAt(BurnoutChoices, values.burnout);
    case Column::JunctionType:
        return ChoiceAt(JunctionTypes(), values.junctionType);
    case Column::JunctionVoltage:
        return TypedCell(QString::number(values.junctionVoltage));
    default:
        return {};
    }
}

// Edits

void MXSetupEditing::SetCell(MXPage page, int row, int column, const QString& value)
{
    // What is shown may have fewer digits than what is stored.
    if (value == Cell(page, row, column).text)
        return;
    if (page == MXPage::Math)
        return SetMathCell(m_mathChannels[row], column, value);
    if (page == MXPage::Constants) {
        m_constants[row] = static_cast<float>(ParseFloatValue(value));
        return;
    }
    Row& edited = m_rows[row];
    edited.edited = true;
    if (page == MXPage::Input)
        SetInputCell(edited, column, value);
    else if (page == MXPage::Alarms)
        SetAlarmCell(edited, column, value);
    else
        SetExtrasCell(edited, column, value);
}

void MXSetupEditing::SetInputCell(Row& row, int column, const QString& value) const
{
    MXSetupRow& values = row.values;
    if (values.IsRelay()) {
        const int choice =
            PositionIn(Cell(MXPage::Input, static_cast<int>(&row - m_rows.data()), column).choices, value);
        values.relayAction = column == Column::Mode ? 0 : choice;
        if (column == Column::Mode) {
            row.channel.foreignLine.clear();
            values.relayKind = choice;
        }
        return;
    }
    const double number = ParseFloatValue(value);
    const MXRange& range = values.Range();
    const bool isInside = number >= range.low && number <= range.high;
    switch (column) {
    case Column::Mode:
        row.channel.foreignLine.clear();
        values.mode = MXModes(values.module)[PositionIn(ModeNames(row), value)];
        values.range = values.reference = 0;
        values.delta = values.delta && values.mode != MXMode::RemoteJunction;
        return TakeRangeLimits(values);
    case Column::Range:
        values.range = PositionIn(RangeNames(row), value);
        return TakeRangeLimits(values);
    case Column::SpanMin:
        values.spanLow = isInside ? number : range.low;
        return;
    case Column::SpanMax:
        values.spanHigh = isInside ? number : range.high;
        return;
    case Column::Scaling:
        values.isScaled = value == "1";
        // A line of the MW100's setup holds one of the two.
        values.delta = values.delta && !(values.isScaled && IsMW100());
        return;
    case Column::Decimals:
        values.scaleDecimals = value.toInt();
        return FitDecimalPoint(values);
    case Column::ScaleMin:
        values.scaleLow = ScaleLimit(values, number, true);
        return;
    case Column::ScaleMax:
        values.scaleHigh = ScaleLimit(values, number, false);
        return;
    case Column::Unit:
        values.unit = value;
        return;
    case Column::Delta:
        values.delta = value == "1";
        values.isScaled = values.isScaled && !(values.delta && IsMW100());
        return;
    default:
        values.reference = std::clamp(value.toInt(), 1, MXLastChannel) - 1;
    }
}

void MXSetupEditing::SetAlarmCell(Row& row, int column, const QString& value) const
{
    if (column == Column::Delay) {
        row.values.alarmDelay = std::clamp(TruncateToInt(ParseFloatValue(value)), 1, MostDelay);
        return;
    }
    const int level = LevelOf(column);
    MXSetupRow::Alarm& alarm = row.values.alarms.at(level);
    switch (PartOf(column)) {
    case Column::AlarmType:
        alarm.type = PositionIn(AlarmTypes(IsMW100()), value);
        return;
    case Column::AlarmValue:
        alarm.value = ClampToSpan(row.values, ParseFloatValue(value));
        return;
    case Column::Hysteresis:
        alarm.hysteresis = LimitHysteresis(row.values, alarm, ParseFloatValue(value));
        return;
    default:
        break;
    }
    std::vector<unsigned>& relays = row.channel.alarms[level].relays;
    relays.clear();
    for (const QString& relay : value.split(',', Qt::SkipEmptyParts))
        relays.push_back(relay.toUInt());
    if (IsMW100() && relays.size() > 1)
        relays.resize(1);
}

// One value for many rows

std::optional<SetupCell> MXSetupEditing::OfferForColumn(MXPage page, int column, const std::vector<int>& marked) const
{
    if (marked.empty())
        return std::nullopt;
    if (page == MXPage::Input && m_rows[marked.front()].values.mode == MXMode::Pulse && column == Column::Range)
        return std::nullopt;
    // The first row that has the cell decides what is offered.
    for (const int row : marked) {
        SetupCell cell = Cell(page, row, column);
        if (cell.editable) {
            cell.text.clear();
            return cell;
        }
        if (page == MXPage::Input)
            break;
    }
    return std::nullopt;
}

void MXSetupEditing::SetColumn(MXPage page, int column, const std::vector<int>& marked, const QString& value)
{
    if (marked.empty())
        return;
    const MXSetupRow first =
        page == MXPage::Math || page == MXPage::Constants ? MXSetupRow() : m_rows[marked.front()].values;
    const bool isSpan = page == MXPage::Input && (column == Column::SpanMin || column == Column::SpanMax);
    const bool isOfMode = isSpan || (page == MXPage::Input && (column == Column::Range || column == Column::ScaleMin ||
                                                               column == Column::ScaleMax));
    for (const int row : marked) {
        const SetupCell cell = Cell(page, row, column);
        if (!cell.editable || (cell.kind == Cell::Kind::Choice && !cell.choices.contains(value)))
            continue;
        if (page == MXPage::Input) {
            const MXSetupRow& values = m_rows[row].values;
            const bool isCommonMode = value == MXModeName(MXMode::Skip) || value == MXModeName(MXMode::DigitalInput);
            if (column == Column::Mode && values.module != first.module && !isCommonMode)
                continue;
            if (isOfMode && (values.mode != first.mode || values.relayKind != first.relayKind))
                continue;
        }
        const MXRange& range = isSpan ? m_rows[row].values.Range() : MXRangeOf(MXMode::Skip, 0);
        SetCell(page, row, column,
                isSpan ? QString::number(std::clamp(ParseFloatValue(value), range.low, range.high)) : value);
    }
}

void MXSetupEditing::StoreEdits()
{
    for (const Row& row : m_rows) {
        if (!row.edited)
            continue;
        MXSetupChannelInfo channel = row.channel;
        MXStoreSetupRow(row.values, m_setup.deviceType, channel);
        m_setup.channels[row.position] = channel;
    }
    m_setup.mathChannels = m_mathChannels;
    m_setup.constants = m_constants;
}
