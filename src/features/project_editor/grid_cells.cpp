#include "features/project_editor/grid_cells.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/devices/texts.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/runtime/texts.h"
#include "features/project_editor/device_tags.h"
#include "features/project_editor/texts.h"
#include "workbench/texts.h"

#include <algorithm>

namespace {

using Column = ConfigColumn;

constexpr int AutomaticDecimalsEntry = 7;
constexpr int MaxLimitLength = 10;
constexpr int MaxSavingValueLength = 7;

enum class Needs {
    Base,
    View,
    Nothing
};

struct StandardColumn {
    Column column;
    Text heading;
    CellKind kind;
    Needs right;
    int textLimit = 0;
    DisplayFlag flag = {};
};

constexpr std::array<StandardColumn, ConfigColumnCount - UserColumnCount> StandardColumns{{
    {Column::Number, text::Number, CellKind::Check, Needs::View},
    {Column::Device, text::Device, CellKind::List, Needs::Base},
    {Column::Input, text::Channel, CellKind::List, Needs::Base, MaxInputNameLength},
    {Column::Unit, text::Unit, CellKind::Text, Needs::Base, MaxUnitLength},
    {Column::Tag, text::Tag, CellKind::Text, Needs::Base, MaxTagLength},
    {Column::Comment, text::Comment, CellKind::Text, Needs::Base, MaxCommentLength},
    {Column::Color, text::GridColor, CellKind::Color, Needs::View},
    {Column::YMin, text::GridYMin, CellKind::Text, Needs::View, MaxLimitLength},
    {Column::YMax, text::GridYMax, CellKind::Text, Needs::View, MaxLimitLength},
    {Column::Decimals, text::Decimals, CellKind::List, Needs::View},
    {Column::Text, text::GridText, CellKind::Check, Needs::View, 0, DisplayFlag::Text},
    {Column::Graphic, text::GridGraphic, CellKind::Check, Needs::View, 0, DisplayFlag::Graphic},
    {Column::Digital, text::GridDigital, CellKind::Check, Needs::View, 0, DisplayFlag::Digital},
    {Column::Export, text::GridExport, CellKind::Check, Needs::View, 0, DisplayFlag::Export},
    {Column::Marker, text::GridMarker, CellKind::List, Needs::View},
    {Column::Formula, text::GridFormula, CellKind::Text, Needs::Base, MaxFormulaLength},
    {Column::MathOn, text::GridMathOn, CellKind::Check, Needs::Base},
    {Column::Alarm, text::GridAlarm, CellKind::Button, Needs::Nothing},
    {Column::ZeroCorrection, text::GridZeroCorrection, CellKind::List, Needs::Base},
    {Column::Output, text::Output, CellKind::Button, Needs::Base},
    {Column::DataMode, text::GridDataMode, CellKind::List, Needs::Base},
    {Column::Logarithmic, text::GridLogarithmic, CellKind::Check, Needs::View, 0, DisplayFlag::Logarithmic},
    {Column::SavingType, text::GridSavingType, CellKind::List, Needs::Base},
    {Column::SavingValue, text::GridSavingValue, CellKind::Text, Needs::Base, MaxSavingValueLength},
    {Column::Options, text::Options, CellKind::Button, Needs::Base},
    {Column::LineWidth, text::GridLineWidth, CellKind::List, Needs::Base},
}};

/// Not for a user column.
const StandardColumn& Describe(Column column)
{
    return *std::ranges::find(StandardColumns, column, &StandardColumn::column);
}

QStringList Texts(std::initializer_list<PromptText> texts)
{
    return {texts.begin(), texts.end()};
}

CellKind KindOf(UserColumnType type)
{
    switch (type) {
    case UserColumnType::CheckBox:
        return CellKind::Check;
    case UserColumnType::List:
        return CellKind::List;
    case UserColumnType::EditableList:
        return CellKind::EditableList;
    case UserColumnType::SerialNumber:
        return CellKind::Computed;
    default:
        return CellKind::Text;
    }
}

bool MayAssign(const ConfigSession& session, const Channel& channel)
{
    const bool unlocked = (session.assignmentUnlocked || session.enableChannelButtons) && !session.assignmentLocked;
    const bool indexed = session.editProject->settings.format.saveMode == SaveMode::ChangedValues;
    return unlocked || (indexed && channel.settings.uniqueId == 0);
}

QString FormatOutputCaption(const Channel& channel)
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

QString GetUserCellText(const CProject& project, const Channel& channel, int userColumn)
{
    const UserColumnDef& definition = project.settings.userColumns[userColumn];
    const QString shown = GetChannelColumnText(project, channel, userColumn);
    if (definition.type == UserColumnType::List && !definition.choices.contains(shown))
        return definition.choices.value(0);
    return shown;
}

bool SetScaleLimit(double& limit, const QString& entered)
{
    bool isNumber = false;
    const double value = ParseFloatValue(entered, &isNumber);
    if (isNumber)
        limit = static_cast<float>(value);
    return isNumber;
}

} // namespace

std::vector<ConfigColumn> GetColumnOrder(const ColumnLayout& layout)
{
    std::vector<Column> order;
    for (int column = 0; column < ConfigColumnCount; ++column) {
        if (layout[column].visible)
            order.push_back(static_cast<Column>(column));
    }
    std::ranges::stable_sort(order, {}, [&](Column column) { return layout[static_cast<int>(column)].position; });
    return order;
}

const UserColumnDef* FindUserColumn(const CProject& project, ConfigColumn column)
{
    const std::optional<int> index = UserColumnIndex(column);
    return index ? &project.settings.userColumns[*index] : nullptr;
}

QString GetColumnHeading(const CProject& project, ConfigColumn column)
{
    const UserColumnDef* user = FindUserColumn(project, column);
    return user ? user->name : LoadResourceText(Describe(column).heading);
}

CellKind GetCellKind(const ConfigSession& session, ConfigColumn column)
{
    if (const UserColumnDef* user = FindUserColumn(*session.editProject, column))
        return KindOf(user->type);
    return column == Column::Input && session.manualChannelNames ? CellKind::EditableList : Describe(column).kind;
}

int GetCellTextLimit(const CProject& project, ConfigColumn column)
{
    const UserColumnDef* user = FindUserColumn(project, column);
    return user ? user->maximumLength : Describe(column).textLimit;
}

bool MayEditColumn(const ConfigSession& session, ConfigColumn column)
{
    const Needs right = UserColumnIndex(column) ? Needs::Base : Describe(column).right;
    return right == Needs::Nothing || (right == Needs::View ? session.mayEditView : session.mayEditBase);
}

QStringList GetColumnChoices(const ConfigSession& session, ConfigColumn column)
{
    switch (column) {
    case Column::Device: {
        QStringList names;
        for (const DeviceId device : session.deviceChoices)
            names << GetDeviceName(device);
        return names;
    }
    case Column::Decimals:
        return {"0", "1", "2", "3", "4", "5", "6", "A"};
    case Column::Marker:
        return MarkerNames();
    case Column::ZeroCorrection:
        return Texts({text::Off, text::RawData, text::MathData});
    case Column::DataMode:
        return Texts({text::On, text::Off, text::Hold});
    case Column::SavingType:
        return Texts({text::GridFactor, text::GridDeadBand});
    case Column::LineWidth:
        return Texts({text::Auto, "1", "2", "3", "4"});
    default:
        const UserColumnDef* user = FindUserColumn(*session.editProject, column);
        return user ? user->choices : QStringList();
    }
}

QStringList MarkerNames()
{
    return Texts({text::None, "", "", "", text::Number, text::GridChannelName, text::Tag, text::Comment});
}

QStringList FormatNames()
{
    return Texts({"Auto", text::None, "E3", "E6", "E9", "E12"});
}

bool IsCellShown(const Channel& channel, ConfigColumn column)
{
    if (column == Column::Input)
        return !channel.IsMath();
    return channel.IsStored() || (column != Column::DataMode && column != Column::SavingType);
}

bool IsCellEnabled(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    if (!IsCellShown(channel, column) || !MayEditColumn(session, column))
        return false;
    if (column == Column::Input && session.assignmentLocked && !session.Describe(DeviceOf(channel)))
        return false;
    if (column == Column::Device || column == Column::Input)
        return MayAssign(session, channel);
    return GetCellKind(session, column) != CellKind::Computed;
}

QString GetCellText(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    const ChannelSettings& settings = channel.settings;
    if (const std::optional<int> user = UserColumnIndex(column))
        return GetUserCellText(*session.editProject, channel, *user);
    switch (column) {
    case Column::Number:
        return QString::number(channel.number);
    case Column::Device:
        return GetDeviceName(DeviceOf(channel));
    case Column::Input:
        return settings.inputName;
    case Column::Unit:
        return settings.unit;
    case Column::Tag:
        return settings.tag;
    case Column::Comment:
        return settings.comment;
    case Column::YMin:
        return FloatToString(static_cast<float>(settings.displayLow));
    case Column::YMax:
        return FloatToString(static_cast<float>(settings.displayHigh));
    case Column::Formula:
        return settings.formula;
    case Column::SavingValue:
        return FloatToString(settings.savingValue);
    case Column::Alarm:
        return FormatAlarmCaption(channel, INT_MAX);
    case Column::Output:
        return FormatOutputCaption(channel);
    case Column::Options:
        return LoadResourceText(text::Options);
    default:
        return GetColumnChoices(session, column).value(GetCellChoice(session, channel, column));
    }
}

bool IsCellChecked(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    if (const std::optional<int> user = UserColumnIndex(column))
        return channel.settings.userColumns[*user].number != 0;
    if (column == Column::Number)
        return session.IsMarked(channel);
    if (column == Column::MathOn)
        return channel.settings.options.Has(ChannelOption::MathOn);
    return channel.settings.display.HasAny({Describe(column).flag});
}

QStringList GetCellChoices(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    if (column != Column::Input)
        return GetColumnChoices(session, column);
    const DeviceInterfaceData* device = session.Describe(DeviceOf(channel));
    QStringList names = device ? device->channelNames : QStringList();
    if (!names.contains(channel.settings.inputName))
        names << channel.settings.inputName;
    return names;
}

int GetCellChoice(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    const ChannelSettings& settings = channel.settings;
    if (column == Column::Device || column == Column::Input || UserColumnIndex(column))
        return static_cast<int>(
            GetCellChoices(session, channel, column).indexOf(GetCellText(session, channel, column)));
    switch (column) {
    case Column::Decimals:
        return settings.automaticDecimals ? AutomaticDecimalsEntry : settings.decimals;
    case Column::Marker:
        return settings.marker;
    case Column::ZeroCorrection:
        return static_cast<int>(settings.zeroCorrection);
    case Column::DataMode:
        return static_cast<int>(settings.dataMode);
    case Column::SavingType:
        return static_cast<int>(settings.savingType);
    case Column::LineWidth:
        return settings.lineWidth;
    default:
        return -1;
    }
}

QString FormatAlarmCaption(const Channel& channel, int maxLength)
{
    const auto& levels = channel.settings.levels;
    QStringList entries;
    for (int index = 0; index < StandardLevelCount; ++index) {
        const AlarmLevelSettings& level = levels[index];
        if (!level.enabled)
            continue;
        const QString name = AlarmTypeShortName(level.type) + QString::number(index + 1);
        entries << (AlarmTypeTakesValue(level.type) ? name + ": " + level.valueText : name);
    }
    if (entries.isEmpty() && !levels[DeviceAlarmLevel].enabled)
        return LoadResourceText(text::Off);
    for (QString ending; !entries.isEmpty(); entries.removeLast(), ending = " ...") {
        if (const QString caption = entries.join("  ") + ending; caption.size() <= maxLength)
            return caption;
    }
    return Format("*%s*", text::GridAlarm);
}

bool SetCellText(ConfigSession& session, Channel& channel, ConfigColumn column, const QString& entered)
{
    ChannelSettings& settings = channel.settings;
    const QString line = QString(entered).replace(u'\n', u' ');
    switch (column) {
    case Column::Input:
        settings.inputName = line.left(MaxInputNameLength);
        break;
    case Column::Unit:
        settings.unit = line.left(MaxUnitLength);
        settings.options.Clear(ChannelOption::UnitFromDevice);
        break;
    case Column::Tag:
        settings.tag = line.left(MaxTagLength);
        session.editProject->edit.tagsModified = true;
        break;
    case Column::Comment:
        settings.comment = line.left(MaxCommentLength);
        break;
    case Column::YMin:
    case Column::YMax:
        if (!SetScaleLimit(column == Column::YMin ? settings.displayLow : settings.displayHigh, line))
            return false;
        break;
    case Column::Formula:
        ChangeMathString(channel, line);
        session.mathModified = true;
        break;
    case Column::SavingValue: // Without the replacement "0,5" would silently give no dead band at all.
        settings.savingValue = static_cast<float>(LeadingDouble(QString(line).replace(u',', u'.')));
        break;
    default:
        const std::optional<int> user = UserColumnIndex(column);
        if (!user)
            return false;
        settings.userColumns[*user].text = line;
    }
    session.SetModified();
    return true;
}

void SetCellCheck(ConfigSession& session, Channel& channel, ConfigColumn column, bool checked)
{
    if (column == Column::Number) {
        session.SetMark(channel.number - 1, checked);
        return;
    }
    if (const std::optional<int> user = UserColumnIndex(column)) {
        channel.settings.userColumns[*user].number = checked;
    } else if (column == Column::MathOn) {
        channel.settings.options.Assign(ChannelOption::MathOn, checked);
        session.mathModified = true;
    } else {
        channel.settings.display.Assign(Describe(column).flag, checked);
    }
    session.SetModified();
}

void SetCellChoice(ConfigSession& session, Channel& channel, ConfigColumn column, int index)
{
    const QStringList choices = GetCellChoices(session, channel, column);
    if (index < 0 || index >= choices.size())
        return;
    ChannelSettings& settings = channel.settings;
    session.SetModified();
    switch (column) {
    case Column::Device:
        if (ValidateDeviceChange(session, session.deviceChoices[index], channel))
            SetChannelDevice(session, channel, session.deviceChoices[index]);
        break;
    case Column::Input:
        SetCellText(session, channel, column, choices[index]);
        if (session.editProject->settings.tagManagement.updateAutomatically)
            TakeDeviceTag(session, channel);
        break;
    case Column::Decimals:
        settings.automaticDecimals = index == AutomaticDecimalsEntry;
        if (!settings.automaticDecimals)
            settings.decimals = index;
        break;
    case Column::Marker:
        settings.marker = index;
        break;
    case Column::ZeroCorrection:
        settings.zeroCorrection = static_cast<ZeroCorrection>(index);
        break;
    case Column::DataMode:
        settings.dataMode = static_cast<DataMode>(index);
        break;
    case Column::SavingType:
        settings.savingType = static_cast<SavingType>(index);
        break;
    case Column::LineWidth:
        settings.lineWidth = index;
        break;
    default:
        SetCellText(session, channel, column, choices[index]);
    }
}

void SetChannelColor(ConfigSession& session, Channel& channel, Color color)
{
    channel.settings.color = color;
    session.SetModified();
}

bool SetChannelDevice(ConfigSession& session, Channel& channel, DeviceId device)
{
    const int index = FindDevice(device.type, device.specifier, session.Devices());
    if (index == NoDevice)
        return false;
    // Formulas may read the stored value only of a channel that has one.
    session.mathModified |= channel.IsStored() != (device.type != MathDeviceType);
    channel.settings.deviceType = device.type;
    channel.settings.specifier = device.specifier;
    channel.run.deviceIndex = index;
    UpdateChannelName(session, channel);
    session.SetModified();
    return true;
}

bool SetChannelInputName(ConfigSession& session, Channel& channel, const QString& name)
{
    const DeviceInterfaceData* device = session.Describe(DeviceOf(channel));
    return device && session.FindInput(*device, QString(name).replace(u'\n', u' ')) >= 0 &&
           SetCellText(session, channel, Column::Input, name);
}

bool ValidateDeviceChange(const ConfigSession& session, DeviceId device, const Channel& channel)
{
    if (FindDevice(device.type, device.specifier, session.Devices()) == NoDevice) {
        ShowMessage(text::ZelkMessage,
                    Format(text::InstrumentNotActive, GetDeviceTypeName(device.type), device.specifier));
        return false;
    }
    // The recorded blocks have a slot for the channel, or have none.
    const bool recorded = !session.assignmentUnlocked && session.enableChannelButtons && channel.settings.uniqueId > 0;
    return !recorded || channel.IsStored() == (device.type != MathDeviceType);
}

void UpdateChannelName(const ConfigSession& session, Channel& channel)
{
    QString& name = channel.settings.inputName;
    const DeviceInterfaceData* device = session.Describe(DeviceOf(channel));
    if (channel.IsMath())
        name = GetDeviceName(MathDeviceType, 1);
    else if (device && !device->channelNames.isEmpty() && session.FindInput(*device, name) < 0)
        name = device->channelNames.first();
}
