#include "features/project_editor/grid_cells.h"

#include "common/format.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "engine/devices/texts.h"
#include "engine/project/change/texts.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/runtime/texts.h"
#include "features/project_editor/column_table.h"
#include "features/project_editor/texts.h"
#include "workbench/texts.h"

#include <algorithm>

namespace {

using Column = ConfigColumn;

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
    return unlocked || (indexed && channel.settings.uniqueId <= 0);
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
    return user ? user->name : LoadResourceText(FindStandardColumn(column)->heading);
}

CellKind GetCellKind(const ConfigSession& session, ConfigColumn column)
{
    if (const UserColumnDef* user = FindUserColumn(*session.editProject, column))
        return KindOf(user->type);
    const bool takesText = column == Column::Input && session.manualChannelNames;
    return takesText ? CellKind::EditableList : FindStandardColumn(column)->cell.kind;
}

int GetCellTextLimit(const CProject& project, ConfigColumn column)
{
    const UserColumnDef* user = FindUserColumn(project, column);
    return user ? user->maximumLength : FindStandardColumn(column)->cell.textLimit;
}

bool MayEditColumn(const ConfigSession& session, ConfigColumn column)
{
    const StandardColumn* standard = FindStandardColumn(column);
    const ColumnRight right = standard ? standard->right : ColumnRight::Base;
    return right == ColumnRight::None || (right == ColumnRight::View ? session.mayEditView : session.mayEditBase);
}

QStringList GetColumnChoices(const ConfigSession& session, ConfigColumn column)
{
    if (const UserColumnDef* user = FindUserColumn(*session.editProject, column))
        return user->choices;
    const CellRules& cell = FindStandardColumn(column)->cell;
    return cell.choices ? cell.choices(session) : QStringList();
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
    if (const std::optional<int> user = UserColumnIndex(column))
        return GetChannelColumnText(*session.editProject, channel, *user);
    const CellRules& cell = FindStandardColumn(column)->cell;
    if (cell.text)
        return cell.text(session, channel);
    return cell.choice ? cell.choices(session).value(cell.choice(channel)) : QString();
}

bool IsCellChecked(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    if (const std::optional<int> user = UserColumnIndex(column))
        return channel.settings.userColumns[*user].number != 0;
    const CellRules& cell = FindStandardColumn(column)->cell;
    return cell.isChecked && cell.isChecked(session, channel);
}

QStringList GetCellChoices(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    const StandardColumn* standard = FindStandardColumn(column);
    return standard && standard->cell.inputs ? standard->cell.inputs(session, channel)
                                             : GetColumnChoices(session, column);
}

int GetCellChoice(const ConfigSession& session, const Channel& channel, ConfigColumn column)
{
    const StandardColumn* standard = FindStandardColumn(column);
    if (standard && standard->cell.choice)
        return standard->cell.choice(channel);
    return static_cast<int>(GetCellChoices(session, channel, column).indexOf(GetCellText(session, channel, column)));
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
    const QString line = QString(entered).replace(u'\n', u' ');
    if (const std::optional<int> user = UserColumnIndex(column)) {
        channel.settings.userColumns[*user].text = line;
    } else {
        const CellRules& cell = FindStandardColumn(column)->cell;
        if (!cell.setText || !cell.setText(session, channel, line))
            return false;
    }
    session.SetModified();
    return true;
}

void SetCellCheck(ConfigSession& session, Channel& channel, ConfigColumn column, bool checked)
{
    if (const std::optional<int> user = UserColumnIndex(column)) {
        channel.settings.userColumns[*user].number = checked;
    } else {
        const CellRules& cell = FindStandardColumn(column)->cell;
        if (!cell.check || !cell.check(session, channel, checked))
            return;
    }
    session.SetModified();
}

void SetCellChoice(ConfigSession& session, Channel& channel, ConfigColumn column, int index)
{
    const QStringList choices = GetCellChoices(session, channel, column);
    if (index < 0 || index >= choices.size())
        return;
    session.SetModified();
    const StandardColumn* standard = FindStandardColumn(column);
    if (standard && standard->cell.choose)
        standard->cell.choose(session, channel, index);
    else
        SetCellText(session, channel, column, choices[index]);
}

void SetChannelColor(ConfigSession& session, Channel& channel, Color color)
{
    channel.settings.color = color;
    session.SetModified();
}

void AssignDevice(ChannelSettings& channel, DeviceId device)
{
    // A new channel is like the one above it. Below a counter, a formula may still give anything.
    const bool becomesMath = IsMathDeviceType(device.type) && !IsMathDeviceType(channel.deviceType);
    if (becomesMath && channel.uniqueId <= 0)
        channel.type = ChannelType::Standard;
    channel.deviceType = device.type;
    channel.specifier = device.specifier;
}

bool SetChannelDevice(ConfigSession& session, Channel& channel, DeviceId device)
{
    const int index = FindDevice(device.type, device.specifier, session.Devices());
    if (index == NoDevice)
        return false;
    // Formulas may read the stored value only of a channel that has one.
    session.mathModified |= channel.IsStored() != (device.type != MathDeviceType);
    AssignDevice(channel.settings, device);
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
