#include "drivers/smart_dac/setup/setup_editing.h"

#include "common/format.h"
#include "common/numbers/number_text.h"
#include "common/numbers/numeric.h"
#include "engine/devices/table/device_types.h"

#include <cmath>

namespace {

using enum SmartDacDirection;
using Column = SmartDacColumn;
using Cell = SetupCell;
using Row = SmartDacSetupEditing::Row;
using Channel = SmartDacSetupChannelInfo;

constexpr int MostDecimals = 5;
constexpr double LargestRaw = 999999;
constexpr double LeastLogScale = 1e-15;
constexpr double MostLogScale = 1e15;
constexpr double MostPreset = 22;
constexpr int TagLength = 32;
constexpr int TagNumberLength = 16;
constexpr int AverageLength = 3;
constexpr int MostAverage = 100;
constexpr int TypedLength = 50;
constexpr int SoftwareSwitches = 100;
constexpr int ContactMode = 4;
constexpr int ResistanceMode = 5;

QString Shown(double value)
{
    constexpr int Digits = 10;
    return QString::number(value, 'g', Digits);
}

QStringList DecimalsChoices()
{
    QStringList choices;
    for (int decimals = 0; decimals <= MostDecimals; ++decimals)
        choices += QString::number(decimals);
    return choices;
}

const QStringList BurnoutChoices{"Off", "Up", "Down"};

// A channel's mode and range

std::span<const SmartDacMode> ModesOf(const Row& row)
{
    return SmartDacModes(row.moduleKind, row.channel.direction);
}

bool IsInput(const Row& row)
{
    return row.channel.direction == Input;
}

bool IsSkipped(const Row& row)
{
    return row.channel.direction != DigitalOutput && row.channel.mode == 0;
}

const SmartDacRange* RangeOf(const Row& row)
{
    const std::span modes = ModesOf(row);
    if (row.channel.mode >= std::ssize(modes) || row.channel.range >= std::ssize(modes[row.channel.mode].ranges))
        return nullptr;
    return &modes[row.channel.mode].ranges[row.channel.range];
}

QStringList RangeLabels(const Row& row)
{
    QStringList labels;
    const SmartDacMode& mode = ModesOf(row)[row.channel.mode];
    if (mode.hasRangeField) {
        for (const SmartDacRange& range : mode.ranges)
            labels += range.Label();
    }
    return labels;
}

QStringList CalculationNames(const Row& row)
{
    QStringList names;
    for (const SmartDacCalculation calculation : ModesOf(row)[row.channel.mode].calculations)
        names += SmartDacCalculationName(calculation);
    return names;
}

bool UsesScale(const Row& row)
{
    return !row.channel.isForeign && !IsSkipped(row) && HasSmartDacScale(row.channel.calculation) &&
           !CalculationNames(row).isEmpty();
}

// Between the numbers of the setup and those of the user

int RangeDecimals(const Row& row)
{
    const SmartDacRange* const range = RangeOf(row);
    return range ? range->decimals : 0;
}

double SpanFactor(const Row& row)
{
    return IsInput(row) ? PowerOfTenInt(RangeDecimals(row)) : 1;
}

double ScaleFactor(const Row& row)
{
    const bool isLinear = HasSmartDacScale(row.channel.calculation) && !IsSmartDacLog(row.channel.calculation);
    return isLinear ? PowerOfTenInt(row.channel.decimals) : 1;
}

/// A limit has the unit of the scale, if there is one.
double AlarmFactor(const Row& row)
{
    return HasSmartDacScale(row.channel.calculation) ? ScaleFactor(row) : SpanFactor(row);
}

/// `convert` gets each number with its factor. A logarithmic scale has none.
template <class Convert>
void ConvertNumbers(Row& row, Convert convert)
{
    Channel& channel = row.channel;
    if (!IsInput(row) || channel.isForeign)
        return;
    for (double* value : {&channel.spanMin, &channel.spanMax, &channel.bias})
        *value = convert(*value, SpanFactor(row));
    if (IsSmartDacLog(channel.calculation))
        return;
    for (double* value : {&channel.scaleMin, &channel.scaleMax})
        *value = convert(*value, ScaleFactor(row));
    for (SmartDacAlarmInfo& alarm : channel.alarms) {
        alarm.value = convert(alarm.value, AlarmFactor(row));
        alarm.hysteresis = convert(alarm.hysteresis, AlarmFactor(row));
    }
}

double ToUser(double raw, double factor)
{
    return raw / factor;
}

double ToSetup(double value, double factor)
{
    return std::round(value * factor);
}

// Changing a channel

void LimitScale(Channel& channel)
{
    const bool isLog = IsSmartDacLog(channel.calculation);
    const double most = isLog ? MostLogScale : LargestRaw / PowerOfTenInt(channel.decimals);
    for (double* value : {&channel.scaleMin, &channel.scaleMax})
        *value = std::clamp(*value, isLog ? LeastLogScale : -most, most);
}

void TakeRangeLimits(Row& row)
{
    const SmartDacRange* const range = RangeOf(row);
    if (!range || row.channel.direction == DigitalOutput)
        return;
    Channel& channel = row.channel;
    channel.spanMin = channel.scaleMin = range->lower;
    channel.spanMax = channel.scaleMax = range->upper;
    channel.decimals = range->decimals;
    LimitScale(channel);
}

void SetMode(Row& row, int mode)
{
    Channel& channel = row.channel;
    if (mode < 0)
        return;
    channel.isForeign = false;
    channel.mode = mode;
    channel.range = 0;
    channel.calculation = ModesOf(row)[mode].calculation;
    TakeRangeLimits(row);
}

double ClampToSpan(const Row& row, double value)
{
    const SmartDacRange* const range = RangeOf(row);
    if (row.channel.direction == DigitalOutput || !range)
        return std::clamp(value, 0.0, 1.0);
    const double width = range->upper - range->lower;
    return row.channel.calculation == SmartDacCalculation::Delta ? std::clamp(value, -width, width)
                                                                 : std::clamp(value, range->lower, range->upper);
}

double ClampToRowRange(const Row& row, double value)
{
    const Channel& channel = row.channel;
    const auto [lower, upper] = UsesScale(row) ? std::minmax(channel.scaleMin, channel.scaleMax)
                                               : std::minmax(channel.spanMin, channel.spanMax);
    return std::clamp(value, lower, upper);
}

bool HasBias(const Row& row)
{
    if (IsSmartDacUniversalInput(row.moduleKind) && row.channel.mode != ContactMode)
        return true;
    return HasSmartDacBias(row.moduleKind, row.channel) && row.channel.calculation == SmartDacCalculation::Scale;
}

// Alarms

bool HasShortKinds(const Channel& channel)
{
    return IsSmartDacLog(channel.calculation);
}

QStringList KindNames(bool isShort)
{
    QStringList names;
    for (const SmartDacAlarmKind kind : SmartDacAlarmKindTable(isShort))
        names += SmartDacAlarmKindName(kind);
    return names;
}

/// The setup has no hysteresis for these.
bool HasHysteresis(SmartDacAlarmKind kind)
{
    return kind != SmartDacAlarmKind::RL && kind != SmartDacAlarmKind::TH;
}

void SetAlarm(SmartDacAlarmInfo& alarm, int column, const QString& value, bool isShort)
{
    if (column == Column::AlarmKind) {
        for (const SmartDacAlarmKind kind : SmartDacAlarmKindTable(isShort)) {
            if (value == SmartDacAlarmKindName(kind))
                alarm.kind = kind;
        }
        if (alarm.relay.isEmpty())
            alarm.relay = "Off";
    } else if (column == Column::AlarmValue) {
        alarm.value = ParseFloatValue(value);
    } else if (column == Column::Hysteresis) {
        alarm.hysteresis = ParseFloatValue(value);
    } else {
        alarm.relay = value;
    }
}

/// The source of an analog output by the name of its channel.
QString ReferenceName(const Channel& channel)
{
    const char* format = channel.source == "Math" ? "A%03d" : channel.source == "Com" ? "C%03d" : "%04d";
    return Format(format, channel.referenceChannel);
}

// The other pages

Cell ExtrasCell(const Row& row, int column)
{
    const Channel& channel = row.channel;
    switch (column) {
    case Column::Tag:
        return Cell::MakeText(channel.tag, true, TagLength);
    case Column::TagNumber:
        return Cell::MakeText(channel.tagNumber, true, TagNumberLength);
    case Column::Filter:
        return row.moduleKind == SmartDacModuleKind::Pulse ? Cell::MakeCheck(channel.filter, true) : Cell();
    case Column::Burnout:
        return channel.burnout < 0 ? Cell() : Cell::MakeChoice(BurnoutChoices.value(channel.burnout), BurnoutChoices);
    default:
        return channel.movingAverage == 0 ? Cell()
                                          : Cell::MakeText(QString::number(channel.movingAverage), true, AverageLength);
    }
}

void SetExtrasCell(Row& row, int column, const QString& value)
{
    Channel& channel = row.channel;
    if (column == Column::Tag)
        channel.tag = value.left(TagLength);
    else if (column == Column::TagNumber)
        channel.tagNumber = value.left(TagNumberLength);
    else if (column == Column::Filter)
        channel.filter = value == "1";
    else if (column == Column::Burnout)
        channel.burnout = static_cast<int>(BurnoutChoices.indexOf(value));
    else
        channel.movingAverage = ParseIntValue(value, nullptr, 1, MostAverage);
}

Cell MathCell(const SmartDacMathChannelInfo& channel, int column)
{
    if (column == Column::On)
        return Cell::MakeCheck(channel.on, true);
    if (!channel.on)
        return {};
    switch (column) {
    case Column::Expression:
        return Cell::MakeText(channel.expression, true);
    case Column::MathDecimals:
        return Cell::MakeChoice(QString::number(channel.decimals), DecimalsChoices());
    case Column::Low:
        return Cell::MakeText(Shown(channel.spanMin), true);
    case Column::High:
        return Cell::MakeText(Shown(channel.spanMax), true);
    default:
        return Cell::MakeText(channel.unit, true);
    }
}

void SetMathCell(SmartDacMathChannelInfo& channel, int column, const QString& value)
{
    if (column == Column::On)
        channel.on = value == "1";
    else if (column == Column::Expression)
        channel.expression = value;
    else if (column == Column::MathDecimals)
        channel.decimals = value.toInt();
    else if (column == Column::Low)
        channel.spanMin = ParseFloatValue(value);
    else if (column == Column::High)
        channel.spanMax = ParseFloatValue(value);
    else
        channel.unit = value;
}

/// What a dialog asks for in place of the cell itself.
Cell TypedOffer(int maxLength = TypedLength)
{
    return Cell::MakeText({}, true, maxLength);
}

} // namespace

SmartDacSetupEditing::SmartDacSetupEditing(SmartDacSetupInfo& setup)
    : m_setup(setup), m_mathChannels(setup.mathChannels), m_constants(setup.constants), m_relays{"Off"}
{
    for (const SmartDacSetupModuleInfo& module : setup.modules) {
        const SmartDacModel& model = SmartDacModelOf(module.kind);
        const SmartDacModuleInfo equipment{module.unit, module.slot, model.channels, model.outputs, module.kind};
        for (const int output :
             module.kind == SmartDacModuleKind::AnalogOutput ? std::vector<int>() : equipment.Outputs())
            m_relays += "DO" + equipment.ChannelName(output);
        for (const Channel& channel : module.channels) {
            Row& row = m_rows.emplace_back(Row{module.kind, channel});
            ConvertNumbers(row, ToUser);
            if (IsInput(row))
                m_inputs += Format("%04d", channel.number);
        }
    }
    for (int number = 1; number <= SoftwareSwitches; ++number)
        m_relays += Format("SW%04d", number);
    m_references = m_inputs;
    for (std::size_t number = 1; number <= m_mathChannels.size(); ++number)
        m_references += Format("A%03d", number);
    for (int number = 1; number <= setup.communicationChannels; ++number)
        m_references += Format("C%03d", number);
}

int SmartDacSetupEditing::RowCount(SmartDacPage page) const
{
    const std::size_t counts[] = {m_rows.size(), m_rows.size() + m_mathChannels.size(), m_rows.size(),
                                  m_mathChannels.size(), m_constants.size()};
    return static_cast<int>(counts[static_cast<int>(page)]);
}

// Cells

SetupCell SmartDacSetupEditing::Cell(SmartDacPage page, int row, int column) const
{
    switch (page) {
    case SmartDacPage::Input:
        return InputCell(m_rows[row], column);
    case SmartDacPage::Alarms:
        return AlarmCell(row, column);
    case SmartDacPage::Extras:
        return IsInput(m_rows[row]) ? ExtrasCell(m_rows[row], column) : SetupCell();
    case SmartDacPage::Math:
        return MathCell(m_mathChannels[row], column);
    default:
        return Cell::MakeText(Shown(m_constants[row]), true);
    }
}

QStringList SmartDacSetupEditing::ModeNames(const Row& row) const
{
    QStringList names;
    for (const SmartDacMode& mode : ModesOf(row))
        names += mode.name;
    const bool lacksResistance = IsSmartDacUniversalInput(row.moduleKind) &&
                                 row.moduleKind != SmartDacModuleKind::Universal &&
                                 row.moduleKind != SmartDacModuleKind::HighSpeed;
    const bool lacksFail = row.channel.direction == DigitalOutput && m_setup.deviceType != DeviceType::GM10;
    if ((lacksResistance && row.channel.mode != ResistanceMode) || (lacksFail && row.channel.mode + 1 != names.size()))
        names.removeLast();
    return names;
}

SetupCell SmartDacSetupEditing::InputCell(const Row& row, int column) const
{
    const Channel& channel = row.channel;
    if (ModesOf(row).empty())
        return {};
    if (column == Column::Mode)
        return Cell::MakeChoice(channel.isForeign ? "?" : ModesOf(row)[channel.mode].name, ModeNames(row));
    if (IsSkipped(row) || channel.isForeign)
        return {};
    if (column == Column::Range) {
        const QStringList labels = RangeLabels(row);
        return labels.isEmpty() ? SetupCell() : Cell::MakeChoice(labels.value(channel.range), labels);
    }
    if (column == Column::SpanMin || column == Column::SpanMax)
        return Cell::MakeText(Shown(column == Column::SpanMin ? channel.spanMin : channel.spanMax), true);
    return IsInput(row) ? ScalingCell(row, column) : OutputCell(row, column);
}

SetupCell SmartDacSetupEditing::ScalingCell(const Row& row, int column) const
{
    const Channel& channel = row.channel;
    const bool scaled = UsesScale(row);
    const auto scaleText = [&](double value) {
        return Cell::MakeText(QString::number(value, IsSmartDacLog(channel.calculation) ? 'E' : 'f', channel.decimals),
                              true);
    };
    switch (column) {
    case Column::Calculation: {
        const QStringList names = CalculationNames(row);
        return names.isEmpty() ? SetupCell() : Cell::MakeChoice(SmartDacCalculationName(channel.calculation), names);
    }
    case Column::Decimals:
        return scaled ? Cell::MakeChoice(QString::number(channel.decimals), DecimalsChoices()) : SetupCell();
    case Column::ScaleMin:
        return scaled ? scaleText(channel.scaleMin) : SetupCell();
    case Column::ScaleMax:
        return scaled ? scaleText(channel.scaleMax) : SetupCell();
    case Column::Unit:
        return scaled ? Cell::MakeText(channel.unit, true) : SetupCell();
    case Column::Reference:
        return channel.calculation == SmartDacCalculation::Delta
                   ? Cell::MakeChoice(Format("%04d", channel.referenceChannel), m_inputs)
                   : SetupCell();
    default:
        return HasBias(row) ? Cell::MakeText(Shown(channel.bias), true) : SetupCell();
    }
}

SetupCell SmartDacSetupEditing::OutputCell(const Row& row, int column) const
{
    if (column == Column::Reference && IsSmartDacTransmission(row.channel))
        return Cell::MakeChoice(ReferenceName(row.channel), m_references);
    if (column == Column::Bias && row.channel.direction == AnalogOutput)
        return Cell::MakeText(Shown(row.channel.preset), true);
    return {};
}

SetupCell SmartDacSetupEditing::AlarmCell(int row, int column) const
{
    const bool isMath = row >= std::ssize(m_rows);
    const SmartDacMathChannelInfo* const math = isMath ? &m_mathChannels[row - m_rows.size()] : nullptr;
    const Row* const input = isMath ? nullptr : &m_rows[row];
    if (isMath ? !math->on
               : (!IsInput(*input) || IsSkipped(*input) || input->channel.isForeign || ModesOf(*input).empty()))
        return {};
    if (column == Column::Delay)
        return Cell::MakeText(QString::number(isMath ? math->alarmDelay : input->channel.alarmDelay), true);

    const bool isShort = isMath || HasShortKinds(input->channel);
    const int place = column - Column::FirstLevel;
    const SmartDacAlarmInfo& alarm =
        (isMath ? math->alarms : input->channel.alarms).at(place / Column::ColumnsPerLevel);
    const int part = place % Column::ColumnsPerLevel;
    if (part == Column::AlarmKind)
        return Cell::MakeChoice(SmartDacAlarmKindName(alarm.kind), KindNames(isShort));
    if (alarm.kind == SmartDacAlarmKind::Off)
        return {};
    const auto number = [&](double value) {
        return !isMath && isShort ? QString::number(value, 'E', 3) : Shown(value);
    };
    if (part == Column::AlarmValue)
        return Cell::MakeText(number(alarm.value), true);
    if (part == Column::Hysteresis)
        return Cell::MakeText(number(alarm.hysteresis), isShort || HasHysteresis(alarm.kind));
    return Cell::MakeChoice(alarm.relay, m_relays);
}

// Edits

void SmartDacSetupEditing::SetCell(SmartDacPage page, int row, int column, const QString& value)
{
    // What is shown may have fewer digits than what is stored.
    if (value == Cell(page, row, column).text)
        return;
    if (page != SmartDacPage::Math && page != SmartDacPage::Constants && row < std::ssize(m_rows))
        m_rows[row].edited = true;
    switch (page) {
    case SmartDacPage::Input:
        return SetInputCell(m_rows[row], column, value);
    case SmartDacPage::Alarms:
        return SetAlarmCell(row, column, value);
    case SmartDacPage::Extras:
        return SetExtrasCell(m_rows[row], column, value);
    case SmartDacPage::Math:
        return SetMathCell(m_mathChannels[row], column, value);
    default:
        m_constants[row] = ParseFloatValue(value);
    }
}

void SmartDacSetupEditing::SetInputCell(Row& row, int column, const QString& value)
{
    Channel& channel = row.channel;
    if (column == Column::Mode) {
        SetMode(row, FindSmartDacEntry(ModesOf(row), value.toLatin1()));
    } else if (column == Column::Range) {
        channel.range = std::max<int>(RangeLabels(row).indexOf(value), 0);
        TakeRangeLimits(row);
    } else if (column == Column::SpanMin || column == Column::SpanMax) {
        (column == Column::SpanMin ? channel.spanMin : channel.spanMax) = ClampToSpan(row, ParseFloatValue(value));
    } else if (IsInput(row)) {
        SetScalingCell(row, column, value);
    } else if (column == Column::Bias) {
        channel.preset = std::clamp(ParseFloatValue(value), 0.0, MostPreset);
    } else {
        channel.source = value.startsWith('A') ? "Math" : value.startsWith('C') ? "Com" : "Input";
        channel.referenceChannel = ParseFirstInt(value);
    }
}

void SmartDacSetupEditing::SetScalingCell(Row& row, int column, const QString& value)
{
    Channel& channel = row.channel;
    const double number = ParseFloatValue(value);
    const double mostBias = LargestRaw / SpanFactor(row);
    switch (column) {
    case Column::Calculation:
        return SetCalculation(row, FindSmartDacCalculation(value.toLatin1()).value_or(channel.calculation));
    case Column::Decimals:
        channel.decimals = value.toInt();
        return LimitScale(channel);
    case Column::ScaleMin:
        channel.scaleMin = number;
        return LimitScale(channel);
    case Column::ScaleMax:
        channel.scaleMax = number;
        return LimitScale(channel);
    case Column::Unit:
        channel.unit = value;
        return;
    case Column::Reference:
        channel.referenceChannel = value.toInt();
        return;
    default:
        channel.bias = std::clamp(number, -mostBias, mostBias);
    }
}

void SmartDacSetupEditing::SetCalculation(Row& row, SmartDacCalculation calculation)
{
    Channel& channel = row.channel;
    const SmartDacCalculation before = std::exchange(channel.calculation, calculation);
    if (before == SmartDacCalculation::Delta) {
        channel.spanMin = ClampToSpan(row, channel.spanMin);
        channel.spanMax = ClampToSpan(row, channel.spanMax);
    }
    if (calculation == SmartDacCalculation::Delta && !m_inputs.contains(Format("%04d", channel.referenceChannel)))
        channel.referenceChannel = m_inputs.value(0).toInt();
    if (calculation == SmartDacCalculation::Scale) {
        channel.scaleMin = channel.spanMin;
        channel.scaleMax = channel.spanMax;
        channel.decimals = RangeDecimals(row);
    }
    LimitScale(channel);
    const std::span kinds = SmartDacAlarmKindTable(HasShortKinds(channel));
    for (SmartDacAlarmInfo& alarm : channel.alarms) {
        if (std::ranges::count(kinds, alarm.kind) == 0)
            alarm.kind = SmartDacAlarmKind::Off;
    }
}

void SmartDacSetupEditing::SetAlarmCell(int row, int column, const QString& value)
{
    const bool isMath = row >= std::ssize(m_rows);
    SmartDacMathChannelInfo* const math = isMath ? &m_mathChannels[row - m_rows.size()] : nullptr;
    if (column == Column::Delay) {
        (isMath ? math->alarmDelay : m_rows[row].channel.alarmDelay) =
            std::max(TruncateToInt(ParseFloatValue(value)), 0);
        return;
    }
    const int place = column - Column::FirstLevel;
    SmartDacAlarms& alarms = isMath ? math->alarms : m_rows[row].channel.alarms;
    SetAlarm(alarms.at(place / Column::ColumnsPerLevel), place % Column::ColumnsPerLevel, value,
             isMath || HasShortKinds(m_rows[row].channel));
}

// One value for many rows

std::optional<SetupCell> SmartDacSetupEditing::OfferForColumn(SmartDacPage page, int column,
                                                              const std::vector<int>& marked) const
{
    if (marked.empty())
        return std::nullopt;
    if (page == SmartDacPage::Input)
        return OfferInput(m_rows[marked.front()], column);
    if (page == SmartDacPage::Constants)
        return TypedOffer();
    if (page == SmartDacPage::Math) {
        if (column == Column::On)
            return Cell::MakeCheck(false, true);
        return column == Column::MathDecimals ? Cell::MakeChoice({}, DecimalsChoices()) : TypedOffer();
    }
    if (page == SmartDacPage::Extras) {
        if (column == Column::Filter)
            return Cell::MakeCheck(false, true);
        if (column == Column::Burnout)
            return Cell::MakeChoice({}, BurnoutChoices);
        return TypedOffer(column == Column::Tag         ? TagLength
                          : column == Column::TagNumber ? TagNumberLength
                                                        : AverageLength);
    }
    const int place = column - Column::FirstLevel;
    if (column != Column::Delay && place % Column::ColumnsPerLevel == Column::Relay)
        return Cell::MakeChoice({}, m_relays);
    const SetupCell first =
        AlarmCell(marked.front(), column == Column::Delay ? column : column - place % Column::ColumnsPerLevel);
    if (first == SetupCell())
        return std::nullopt;
    const bool isKind = column != Column::Delay && place % Column::ColumnsPerLevel == Column::AlarmKind;
    return isKind ? first : TypedOffer();
}

std::optional<SetupCell> SmartDacSetupEditing::OfferInput(const Row& first, int column) const
{
    const SmartDacModuleKind kind = first.moduleKind;
    if (column == Column::Mode)
        return Cell(SmartDacPage::Input, static_cast<int>(&first - m_rows.data()), column);
    const bool isInputColumn = column > Column::SpanMax;
    if (IsSkipped(first) || first.channel.isForeign || (isInputColumn && !IsInput(first)))
        return std::nullopt;
    switch (column) {
    case Column::Range:
    case Column::Calculation: {
        const QStringList choices = column == Column::Range ? RangeLabels(first) : CalculationNames(first);
        const bool hasOneRange = column == Column::Range && kind == SmartDacModuleKind::Current;
        const bool isFixed = column == Column::Calculation && kind == SmartDacModuleKind::Resistance;
        return choices.isEmpty() || hasOneRange || isFixed ? std::nullopt
                                                           : std::optional(Cell::MakeChoice({}, choices));
    }
    case Column::Decimals:
        return Cell::MakeChoice({}, DecimalsChoices());
    case Column::Reference:
        return Cell::MakeChoice({}, m_inputs);
    default:
        return TypedOffer();
    }
}

/// Whether a marked row takes the value that was chosen for the first of them.
bool SmartDacSetupEditing::TakesColumn(const Row& first, const Row& row, int column, const QString& value) const
{
    const bool isSameKind = row.moduleKind == first.moduleKind && row.channel.direction == first.channel.direction;
    const bool isSameMode = row.channel.mode == first.channel.mode && !row.channel.isForeign;
    if (column == Column::Mode)
        return isSameKind || (value == "Skip" && !ModesOf(row).empty() && row.channel.direction != DigitalOutput);
    if (IsSkipped(row) || row.channel.isForeign)
        return false;
    switch (column) {
    case Column::Range:
    case Column::SpanMin:
    case Column::SpanMax:
        return isSameKind && isSameMode;
    case Column::Calculation:
        // The first choice goes to all that have it.
        return CalculationNames(row).contains(value) && (isSameMode || value == CalculationNames(first).value(0));
    case Column::ScaleMin:
    case Column::ScaleMax:
        return isSameMode && row.channel.calculation == SmartDacCalculation::Scale;
    case Column::Reference:
        return row.channel.calculation == SmartDacCalculation::Delta;
    case Column::Bias:
        return IsInput(row) && HasBias(row);
    default:
        return IsInput(row);
    }
}

void SmartDacSetupEditing::SetColumn(SmartDacPage page, int column, const std::vector<int>& marked,
                                     const QString& value)
{
    if (marked.empty())
        return;
    const Row first = marked.front() < std::ssize(m_rows) ? m_rows[marked.front()] : Row{};
    for (const int index : marked) {
        if (page == SmartDacPage::Input) {
            if (TakesColumn(first, m_rows[index], column, value))
                SetCell(page, index, column, value);
            continue;
        }
        const SetupCell cell = Cell(page, index, column);
        if (!cell.editable || (cell.kind == SetupCell::Kind::Choice && !cell.choices.contains(value)))
            continue;
        const bool isLimit = page == SmartDacPage::Alarms && index < std::ssize(m_rows) && column != Column::Delay &&
                             (column - Column::FirstLevel) % Column::ColumnsPerLevel == Column::AlarmValue;
        SetCell(page, index, column, isLimit ? Shown(ClampToRowRange(m_rows[index], ParseFloatValue(value))) : value);
    }
}

void SmartDacSetupEditing::StoreEdits()
{
    auto row = m_rows.begin();
    for (SmartDacSetupModuleInfo& module : m_setup.modules) {
        for (Channel& channel : module.channels) {
            Row stored = *row++;
            if (!stored.edited)
                continue;
            if (stored.channel.direction != Input && stored.channel.spanMin == stored.channel.spanMax) {
                const bool isRelay = stored.channel.direction == DigitalOutput;
                stored.channel.spanMin = isRelay ? 0 : 4;
                stored.channel.spanMax = isRelay ? 1 : 20;
            }
            ConvertNumbers(stored, ToSetup);
            channel = stored.channel;
        }
    }
    m_setup.mathChannels = m_mathChannels;
    m_setup.constants = m_constants;
}
