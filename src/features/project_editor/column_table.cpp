#include "features/project_editor/column_table.h"

#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "engine/devices/texts.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/runtime/texts.h"
#include "features/project_editor/device_tags.h"
#include "features/project_editor/texts.h"
#include "workbench/texts.h"

#include <algorithm>

namespace {

using Column = ConfigColumn;
using Settings = ChannelSettings;

constexpr int AutomaticDecimalsEntry = 7;
constexpr int MaxLimitLength = 10;
constexpr int MaxSavingValueLength = 7;

// Plain fields

template <QString Settings::*field>
QString TextOf(const ConfigSession&, const Channel& channel)
{
    return channel.settings.*field;
}

/// `onEdited` does what else an edit brings about.
template <QString Settings::*field, int limit, void (*onEdited)(ConfigSession&, Channel&) = nullptr>
bool SetTextOf(ConfigSession& session, Channel& channel, const QString& line)
{
    channel.settings.*field = line.left(limit);
    if constexpr (onEdited != nullptr)
        onEdited(session, channel);
    return true;
}

template <QString Settings::*field, int limit, void (*onEdited)(ConfigSession&, Channel&) = nullptr>
constexpr CellRules TextField{
    .kind = CellKind::Text, .textLimit = limit, .text = TextOf<field>, .setText = SetTextOf<field, limit, onEdited>};

template <double Settings::*field>
constexpr CellRules ScaleField{
    .kind = CellKind::Text,
    .textLimit = MaxLimitLength,
    .text = [](const ConfigSession&,
               const Channel& channel) { return FloatToString(static_cast<float>(channel.settings.*field)); },
    .setText =
        [](ConfigSession&, Channel& channel, const QString& line) {
            bool isNumber = false;
            const double value = ParseFloatValue(line, &isNumber);
            if (isNumber)
                channel.settings.*field = static_cast<float>(value);
            return isNumber;
        }};

template <QStringList (*names)()>
QStringList Shared(const ConfigSession&)
{
    return names();
}

/// An enumeration, or a number from 0.
template <auto field, QStringList (*names)()>
constexpr CellRules ListOf{.kind = CellKind::List,
                           .choices = Shared<names>,
                           .choice = [](const Channel& channel) { return static_cast<int>(channel.settings.*field); },
                           .choose =
                               [](ConfigSession&, Channel& channel, int index) {
                                   auto& value = channel.settings.*field;
                                   value = static_cast<std::remove_reference_t<decltype(value)>>(index);
                               }};

template <DisplayFlag flag>
constexpr CellRules FlagField{
    .kind = CellKind::Check,
    .isChecked = [](const ConfigSession&, const Channel& channel) { return channel.settings.display.Has(flag); },
    .check =
        [](ConfigSession&, Channel& channel, bool checked) {
            channel.settings.display.Assign(flag, checked);
            return true;
        }};

QStringList ZeroCorrections()
{
    return {LoadResourceText(text::Off), LoadResourceText(text::RawData), LoadResourceText(text::MathData)};
}

QStringList DataModes()
{
    return {LoadResourceText(text::On), LoadResourceText(text::Off), LoadResourceText(text::Hold)};
}

QStringList SavingTypes()
{
    return {LoadResourceText(text::GridFactor), LoadResourceText(text::GridDeadBand)};
}

QStringList LineWidths()
{
    return {LoadResourceText(text::Auto), "1", "2", "3", "4"};
}

// Columns with rules of their own

QString NumberOf(const ConfigSession&, const Channel& channel)
{
    return QString::number(channel.number);
}

bool IsMarked(const ConfigSession& session, const Channel& channel)
{
    return session.IsMarked(channel);
}

/// The mark is no setting.
bool Mark(ConfigSession& session, Channel& channel, bool marked)
{
    session.SetMark(channel.number - 1, marked);
    return false;
}

constexpr CellRules NumberCell{.kind = CellKind::Check, .text = NumberOf, .isChecked = IsMarked, .check = Mark};

QString DeviceNameOf(const ConfigSession&, const Channel& channel)
{
    return GetDeviceName(DeviceOf(channel));
}

QStringList DeviceNames(const ConfigSession& session)
{
    QStringList names;
    for (const DeviceId device : session.deviceChoices)
        names << GetDeviceName(device);
    return names;
}

void ChooseDevice(ConfigSession& session, Channel& channel, int index)
{
    const DeviceId device = session.deviceChoices[index];
    if (ValidateDeviceChange(session, device, channel))
        TakeTagAfterChange(session, channel, [&] { SetChannelDevice(session, channel, device); });
}

constexpr CellRules DeviceCell{
    .kind = CellKind::List, .text = DeviceNameOf, .choices = DeviceNames, .choose = ChooseDevice};

QStringList InputsFor(const ConfigSession& session, const Channel& channel)
{
    const DeviceInterfaceData* device = session.Describe(DeviceOf(channel));
    QStringList names = device ? device->channelNames : QStringList();
    if (!names.contains(channel.settings.inputName))
        names << channel.settings.inputName;
    return names;
}

void ChooseInput(ConfigSession& session, Channel& channel, int index)
{
    SetCellText(session, channel, Column::Input, InputsFor(session, channel)[index]);
    if (session.editProject->settings.tagManagement.updateAutomatically)
        TakeDeviceTag(session, channel);
}

constexpr CellRules InputCell{.kind = CellKind::List,
                              .textLimit = MaxInputNameLength,
                              .text = TextOf<&Settings::inputName>,
                              .inputs = InputsFor,
                              .setText = SetTextOf<&Settings::inputName, MaxInputNameLength>,
                              .choose = ChooseInput};

void KeepUnit(ConfigSession&, Channel& channel)
{
    channel.settings.options.Clear(ChannelOption::UnitFromDevice);
}

void NoteChangedTags(ConfigSession& session, Channel&)
{
    session.editProject->edit.tagsModified = true;
}

QStringList DecimalsNames()
{
    return {"0", "1", "2", "3", "4", "5", "6", "A"};
}

int DecimalsOf(const Channel& channel)
{
    return channel.settings.automaticDecimals ? AutomaticDecimalsEntry : channel.settings.decimals;
}

void ChooseDecimals(ConfigSession&, Channel& channel, int index)
{
    channel.settings.automaticDecimals = index == AutomaticDecimalsEntry;
    if (!channel.settings.automaticDecimals)
        channel.settings.decimals = index;
}

constexpr CellRules DecimalsCell{
    .kind = CellKind::List, .choices = Shared<DecimalsNames>, .choice = DecimalsOf, .choose = ChooseDecimals};

bool SetFormula(ConfigSession& session, Channel& channel, const QString& line)
{
    ChangeMathString(channel, line);
    session.mathModified = true;
    return true;
}

constexpr CellRules FormulaCell{
    .kind = CellKind::Text, .textLimit = MaxFormulaLength, .text = TextOf<&Settings::formula>, .setText = SetFormula};

bool IsMathOn(const ConfigSession&, const Channel& channel)
{
    return channel.settings.options.Has(ChannelOption::MathOn);
}

bool SwitchMath(ConfigSession& session, Channel& channel, bool on)
{
    channel.settings.options.Assign(ChannelOption::MathOn, on);
    session.mathModified = true;
    return true;
}

constexpr CellRules MathOnCell{.kind = CellKind::Check, .isChecked = IsMathOn, .check = SwitchMath};

QString SavingValueOf(const ConfigSession&, const Channel& channel)
{
    return FloatToString(channel.settings.savingValue);
}

/// Without the replacement "0,5" would silently give no dead band at all.
bool SetSavingValue(ConfigSession&, Channel& channel, const QString& line)
{
    channel.settings.savingValue = static_cast<float>(LeadingDouble(QString(line).replace(u',', u'.')));
    return true;
}

constexpr CellRules SavingValueCell{
    .kind = CellKind::Text, .textLimit = MaxSavingValueLength, .text = SavingValueOf, .setText = SetSavingValue};

QString AlarmCaption(const ConfigSession&, const Channel& channel)
{
    return FormatAlarmCaption(channel, INT_MAX);
}

QString OutputCaption(const ConfigSession&, const Channel& channel)
{
    QStringList names;
    for (const ChannelOutput& output : channel.settings.outputs) {
        if (!output.outputName.isEmpty())
            names << output.outputName;
    }
    if (names.isEmpty())
        return LoadResourceText(text::Output);
    return names.size() > 1 ? names.first() + u'~' : names.first();
}

QString OptionsCaption(const ConfigSession&, const Channel&)
{
    return LoadResourceText(text::Options);
}

template <QString (*caption)(const ConfigSession&, const Channel&)>
constexpr CellRules Button{.kind = CellKind::Button, .text = caption};

using enum ColumnRight;

constexpr StandardColumn Columns[] = {
    {Column::Number, text::Number, View, NumberCell},
    {Column::Device, text::Device, Base, DeviceCell, {3214, "Device"}},
    {Column::Input, text::Channel, Base, InputCell, {2759, "Channel name"}},
    {Column::Unit, text::Unit, Base, TextField<&Settings::unit, MaxUnitLength, KeepUnit>, {3021, "Unit"}},
    {Column::Tag, text::Tag, Base, TextField<&Settings::tag, MaxTagLength, NoteChangedTags>, {3638, "Tag"}},
    {Column::Comment, text::Comment, Base, TextField<&Settings::comment, MaxCommentLength>, {2720, "Comment"}},
    {Column::Color, text::GridColor, View, {.kind = CellKind::Color}, {3205, "Color"}},
    {Column::YMin, text::GridYMin, View, ScaleField<&Settings::displayLow>, {3641, "YMin"}},
    {Column::YMax, text::GridYMax, View, ScaleField<&Settings::displayHigh>, {3644, "YMax"}},
    {Column::Decimals, text::Decimals, View, DecimalsCell, {3646, ".*"}},
    {Column::Text, text::GridText, View, FlagField<DisplayFlag::Text>, {3648, "Text output"}},
    {Column::Graphic, text::GridGraphic, View, FlagField<DisplayFlag::Graphic>, {3650, "Graphic output"}},
    {Column::Digital, text::GridDigital, View, FlagField<DisplayFlag::Digital>, {3652, "Digital output"}},
    {Column::Export, text::GridExport, View, FlagField<DisplayFlag::Export>, {3654, "Export output"}},
    {Column::Marker, text::GridMarker, View, ListOf<&Settings::marker, MarkerNames>, {3656, "Marker"}},
    {Column::Formula, text::GridFormula, Base, FormulaCell, {2695, "Math formula"}},
    {Column::MathOn, text::GridMathOn, Base, MathOnCell, {3659, "Math on"}},
    {Column::Alarm, text::GridAlarm, None, Button<AlarmCaption>, {3281, "Alarms (extra page)"}},
    {Column::ZeroCorrection,
     text::GridZeroCorrection,
     Base,
     ListOf<&Settings::zeroCorrection, ZeroCorrections>,
     {4145, "Reference measurement"}},
    {Column::Output, text::Output, Base, Button<OutputCaption>, {3518, "Output (extra page)"}},
    {Column::DataMode, text::GridDataMode, Base, ListOf<&Settings::dataMode, DataModes>, {4152, "Data mode"}},
    {Column::Logarithmic, text::GridLogarithmic, View, FlagField<DisplayFlag::Logarithmic>, {3867, "LOG"}},
    {Column::SavingType, text::GridSavingType, Base, ListOf<&Settings::savingType, SavingTypes>, {4158, "Save factor"}},
    {Column::SavingValue, text::GridSavingValue, Base, SavingValueCell},
    {Column::Options, text::Options, Base, Button<OptionsCaption>},
    {Column::LineWidth, text::GridLineWidth, Base, ListOf<&Settings::lineWidth, LineWidths>, {4164, "Line width"}},
};
static_assert(std::size(Columns) == ConfigColumnCount - UserColumnCount);

} // namespace

const StandardColumn* FindStandardColumn(ConfigColumn column)
{
    const auto* found = std::ranges::find(Columns, column, &StandardColumn::column);
    return found == std::end(Columns) ? nullptr : found;
}
