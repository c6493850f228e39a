#include "features/alarms/ui/settings/daq_alarm_dialog.h"

#include "common/strings/number_lists.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/settings/users/user_access.h"
#include "features/alarms/ui/settings/alarm_controls.h"
#include "toolkit/forms/form_table.h"

namespace {

enum OnOffChoice : int {
    NoChange,
    SwitchOff,
    SwitchOn
};

constexpr int EditWidth = 12;

} // namespace

DaqAlarmPermissions GetDaqAlarmPermissions(const CProject& project)
{
    DaqAlarmPermissions permissions{.onOff = CheckUserRight(Right::SetAlarmOnOff, &project),
                                    .type = CheckUserRight(Right::SetAlarmType, &project),
                                    .value = CheckUserRight(Right::SetAlarmValue, &project),
                                    .delay = CheckUserRight(Right::SetAlarmDelay, &project)};
    const std::vector<int> listed = ParseIntList(project.settings.alarms.userAlarmLevelsText, -1);
    for (int level = 0; level < StandardLevelCount; ++level)
        permissions.levels[level] = listed.empty() || std::ranges::count(listed, level) > 0;
    return permissions;
}

DialogDaqAlarmSettings::DialogDaqAlarmSettings(const CProject& project, std::span<const int> channelNumbers,
                                               const DaqAlarmPermissions& permissions)
    : XDialog("Alarm settings for selected channels")
{
    const Channel* single = channelNumbers.size() == 1 ? GetChannel(project, channelNumbers.front()) : nullptr;
    FormTable table(*this, Body(), {"Level", "On/Off", "Type", "Value", "Delay"});
    for (int level = 0; level < StandardLevelCount; ++level)
        AddRow(table, level, single, permissions);
    Body().Label("Parameters can be set according to user rights");
    Body().Label("If only one channel is selected its values are shown");
}

void DialogDaqAlarmSettings::AddRow(FormTable& table, int level, const Channel* single,
                                    const DaqAlarmPermissions& permissions)
{
    Row& row = m_rows[level];
    const bool offered = permissions.levels[level];
    // What may not be changed stays at "No change" or empty.
    if (single && offered) {
        const AlarmLevelSettings& settings = single->settings.levels[level];
        if (permissions.onOff)
            row.onOff = settings.enabled ? SwitchOn : SwitchOff;
        if (permissions.type)
            row.type = static_cast<int>(settings.type) + 1;
        if (permissions.value)
            row.value = settings.valueText;
        if (permissions.delay)
            row.delay = settings.delayText;
    }
    m_shown[level] = row;

    int column = 0;
    const auto next = [&] { return table.Cell(level, column++); };
    const QStringList types = QStringList{"No change"} + AlarmTypeChoices(AlarmTypeComboText);
    next().Label(QString::number(level + 1));
    next().Choice(IdOnOff[level], {}, row.onOff, {"No change", "Off", "On"}).SetEnabled(offered && permissions.onOff);
    next().Choice(IdLevelType[level], {}, row.type, types).SetEnabled(offered && permissions.type);
    next().Edit(IdLevelValue[level], {}, row.value).Width(EditWidth).SetEnabled(offered && permissions.value);
    next().Edit(IdLevelDelay[level], {}, row.delay).Width(EditWidth).SetEnabled(offered && permissions.delay);
}

AlarmBlockChanges DialogDaqAlarmSettings::Changes() const
{
    AlarmBlockChanges changes;
    for (int level = 0; level < StandardLevelCount; ++level) {
        const Row& row = m_rows[level];
        const Row& shown = m_shown[level];
        if (row.onOff != NoChange && row.onOff != shown.onOff)
            changes[level].enabled = row.onOff == SwitchOn;
        if (row.type != NoChange && row.type != shown.type)
            changes[level].type = static_cast<AlarmType>(row.type - 1);
        if (!row.value.isEmpty() && row.value != shown.value)
            changes[level].valueText = row.value;
        if (!row.delay.isEmpty() && row.delay != shown.delay)
            changes[level].delayText = row.delay;
    }
    return changes;
}
