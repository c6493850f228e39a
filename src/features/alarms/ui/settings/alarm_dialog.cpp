#include "features/alarms/ui/settings/alarm_dialog.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/modem/modem_call.h"
#include "engine/hooks/sms_sender.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "features/alarms/alarm_editing.h"
#include "features/alarms/ui/settings/action_editors.h"
#include "features/alarms/ui/settings/alarm_controls.h"
#include "features/alarms/ui/settings/texts.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr int NewAction = -1;

/// False when `body` says so or throws; the user is told of the latter.
bool RunReportingFailure(const char* operation, const std::function<bool()>& body)
{
    const std::optional<bool> result = Guarded(operation, [&body] { return std::optional(body()); });
    if (!result)
        ServiceMessage(text::OperationFailed);
    return result.value_or(false);
}

bool EditMessage(AlarmActionInfo& action)
{
    constexpr int MaxLength = 50;
    action.text = ShowInputWindow({.caption = "Enter new alarm message", .maxLength = MaxLength, .preset = action.text})
                      .value_or(QString());
    return !action.text.isEmpty();
}

bool IsSmsAvailable(bool forNewAction)
{
    if (forNewAction)
        return Connected<SmsSender>().Init(true);
    return Settings()->sms.connectionType == SmsConnectionType::GsmModem || TapiInitialize(true).has_value();
}

bool EditImage(const CProject& project, AlarmActionInfo& action)
{
    const QStringList cameras = GetThermalDevices(project);
    if (cameras.isEmpty()) {
        ServiceMessageText("No image devices in project found!");
        return false;
    }
    return DialogAlarmIRImage(action, cameras).DoModal() == IdOk;
}

std::optional<QString> DescribeNew(const AlarmActionInfo& action)
{
    switch (action.type) {
    case ALARM_ACTION_MESSAGE:
        return Format("new message: %s", action.text);
    case ALARM_ACTION_OUTPUT:
        return Format("new output: %s", action.text);
    case ALARM_ACTION_SMS:
        return Format("new SMS: %s %s", action.smsNumbers[0], action.text);
    case ALARM_ACTION_EMAIL:
        return Format("new email: %s %s", action.recipient1, action.text);
    case ALARM_ACTION_IRIMAGE:
        return QString();
    default:
        return std::nullopt;
    }
}

QString DescribeChange(const AlarmActionInfo& now, const AlarmActionInfo& before)
{
    switch (now.type) {
    case ALARM_ACTION_MESSAGE:
        return Format("Message: %s (%s)", now.text, before.text);
    case ALARM_ACTION_SMS:
        return Format("SMS: %s %s (%s %s)", now.smsNumbers[0], now.text, before.smsNumbers[0], before.text);
    case ALARM_ACTION_OUTPUT:
        return Format("Output: %s (%s)", now.text, before.text);
    case ALARM_ACTION_EMAIL:
        return Format("Email: %s %s (%s %s)", now.recipient1, now.text, before.recipient1, before.text);
    case ALARM_ACTION_SCRIPT:
        return Format("Script: %s (%s)", now.text, before.text);
    default:
        return Format("Display mode: %d (%d)", now.option + 1, before.option + 1);
    }
}

} // namespace

AlarmDialog::AlarmDialog(CProject& project, bool measuring)
    : XDialog("Alarm settings", nullptr, DialogButtons::OkCancelHelp), m_project(project),
      m_settings(project.settings.alarms), m_formerIndexes(m_settings.actions.size())
{
    std::iota(m_formerIndexes.begin(), m_formerIndexes.end(), 0);
    SetHelpContext(text::AlarmSettingsTopic.id);
    SetInitialSize(640, 480);
    UpdateDigitalOutputList();
    AddActionList();
    AddOtherSettings(measuring);
}

void AlarmDialog::AddActionList()
{
    Form row = Body().Row();
    m_list = row.List(IdActions, {}, {}, AlarmActionChoices(m_settings.actions, ActionTextMode::Tabbed));
    connect(m_list, &QListWidget::itemDoubleClicked, SignalContext(), [this] { OnChange(); });

    Form buttons = row.Column();
    buttons.Widget().setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
    const auto add = [&](int id, const char* caption, AlarmActionType type) {
        return buttons.Button(id, caption, [this, type] { OnAdd(type); });
    };
    add(IdAddMessage, "Add message", ALARM_ACTION_MESSAGE);
    add(IdAddOutput, "Add digital output", ALARM_ACTION_OUTPUT)
        .SetVisible(!OfferedNames(DigitalOutputList()).isEmpty());
    add(IdAddSms, "Add SMS", ALARM_ACTION_SMS);
    add(IdAddEmail, "Add email", ALARM_ACTION_EMAIL);
    add(IdAddScript, "Add script", ALARM_ACTION_SCRIPT);
    add(IdAddImage, "Add IR image", ALARM_ACTION_IRIMAGE).SetVisible(CountCameraDevices(m_project) > 0);
    buttons.Separator();
    const auto selected = [this] { return SelectedAction() > 0; };
    buttons
        .Button(
            IdEdit, "Edit action", [this] { OnChange(); }, Icon::Edit)
        .EnabledIf(selected);
    buttons
        .Button(
            IdDelete, "Delete action", [this] { OnDelete(); }, Icon::Delete)
        .EnabledIf(selected);
}

void AlarmDialog::AddOtherSettings(bool measuring)
{
    QStringList alarmFiles;
    for (const DAFInfo& file : m_project.settings.dynamicAlarmFiles)
        alarmFiles += file.name;
    const bool mayChoose = !alarmFiles.isEmpty() && !measuring;
    Form row = Body().Row();
    row.Check(IdUseAlarmFile, "Use alarm file:", m_settings.useDynamicAlarmFile).SetEnabled(mayChoose);
    row.Choice(IdAlarmFile, {}, m_settings.dynamicAlarmFileIndex, alarmFiles).SetEnabled(mayChoose);

    Body().Label("Enter the alarm levels, which can be modified by user (1-8 or 1,2,5,6):");
    const auto levels = Body().Edit(IdUserLevels, {}, m_settings.userAlarmLevelsText);
    levels.Check([levels] { return IsValidUserLevelsText(levels->text()); }, text::SyntaxError);
    Body().Row().Button(IdComments, "Define default alarm comments...", [this] { OnDefaultComments(); });
}

int AlarmDialog::SelectedAction() const
{
    return m_list->selectionModel()->hasSelection() ? std::max(m_list->currentRow(), 0) : 0;
}

QString AlarmDialog::LineOf(int index) const
{
    return FormatAlarmActionText(m_settings.actions, index, ActionTextMode::Tabbed);
}

void AlarmDialog::OnAdd(AlarmActionType type)
{
    AlarmActionInfo action;
    action.type = type;
    if (type == ALARM_ACTION_OUTPUT)
        action.outputDuration = 1;
    if (type == ALARM_ACTION_SCRIPT)
        action.option = ScriptAtAlarmStart;
    if (!EditAction(action, true))
        return;
    m_list->addItem(LineOf(AddAlarmAction(m_settings, action)));
    m_formerIndexes.push_back(NewAction);
    if (const std::optional<QString> line = DescribeNew(action))
        m_changeLines += *line;
    m_modified = true;
}

void AlarmDialog::OnChange()
{
    const int index = SelectedAction();
    if (index == 0)
        return;
    AlarmActionInfo action = m_settings.actions.at(index);
    if (!RunReportingFailure("AlarmDialog::OnChange", [&] { return EditAction(action, false); }))
        return;
    if (action.type == ALARM_ACTION_OUTPUT)
        action.actionNumber = m_settings.nextActionNumber++;
    m_changeLines += DescribeChange(action, m_settings.actions[index]);
    m_settings.actions[index] = action;
    m_list->item(index)->setText(LineOf(index));
    m_modified = true;
}

bool AlarmDialog::EditAction(AlarmActionInfo& action, bool isNew)
{
    switch (action.type) {
    case ALARM_ACTION_MESSAGE:
        return EditMessage(action);
    case ALARM_ACTION_SMS:
        return IsSmsAvailable(isNew) && SMSDialog(action).DoModal() == IdOk;
    case ALARM_ACTION_OUTPUT:
        return RunReportingFailure("AlarmDialog::SelectOutput", [&] { return SelectOutput(action); });
    case ALARM_ACTION_EMAIL:
        return DialogEmail(action).DoModal() == IdOk;
    case ALARM_ACTION_SCRIPT:
        return DialogAlarmScript(action).DoModal() == IdOk;
    case ALARM_ACTION_IRIMAGE:
        return EditImage(m_project, action);
    default:
        return false;
    }
}

bool AlarmDialog::SelectOutput(AlarmActionInfo& action)
{
    std::vector<DigitalOutputInfo> outputs;
    QStringList lines;
    for (const DigitalOutputInfo& output : DigitalOutputList()) {
        if (!IsOffered(output))
            continue;
        outputs.push_back(output);
        lines += output.comment.isEmpty() ? output.name : Format("%s (%s)", output.name, output.comment);
    }
    if (outputs.empty())
        return false;
    // A new length must not move the action from an output whose device is away to another one.
    if (!action.text.isEmpty() && std::ranges::find(outputs, action.text, &DigitalOutputInfo::name) == outputs.end()) {
        outputs.emplace_back().name = lines.emplace_back(action.text);
        outputs.back().listIndex = action.outputIndex;
    }

    AlarmOutputDialog dialog(lines);
    const auto selected = std::ranges::find(outputs, action.text, &DigitalOutputInfo::name);
    dialog.outputIndex = selected == outputs.end() ? 0 : static_cast<int>(selected - outputs.begin());
    dialog.behaviour = action.Behaviour();
    dialog.seconds = static_cast<int>(action.outputDuration);
    if (dialog.DoModal() != IdOk)
        return false;
    const DigitalOutputInfo& chosen = outputs.at(dialog.outputIndex);
    action.text = chosen.name;
    action.outputIndex = chosen.listIndex;
    action.option = static_cast<int>(dialog.behaviour);
    action.outputDuration = dialog.seconds;
    return true;
}

void AlarmDialog::OnDelete()
{
    const int index = SelectedAction();
    if (index == 0)
        return;
    if (IsAlarmActionUsed(m_project, m_formerIndexes[index]) &&
        AskQuestion("This action is used by at least one channel alarm and cannot be deleted from the action list. "
                    "Remove this action from all channel alarms?") != REQ_CONFIRMED)
        return;
    m_changeLines += Format("Alarm action deleted: %s", LineOf(index));
    m_settings.actions.erase(m_settings.actions.begin() + index);
    m_formerIndexes.erase(m_formerIndexes.begin() + index);
    delete m_list->takeItem(index);
    m_list->clearSelection();
    m_modified = true;
}

void AlarmDialog::OnDefaultComments()
{
    SettingTable table{.caption = "Default alarm comments",
                       .first = {.values = m_settings.defaultAlarmComments, .heading = "Comment"}};
    if (RunSettingTable(table))
        m_settings.defaultAlarmComments = table.first.values;
}

bool AlarmDialog::OnValidate()
{
    const auto others = [](const AlarmSettings& settings) {
        return std::tie(settings.defaultAlarmComments, settings.userAlarmLevelsText, settings.useDynamicAlarmFile,
                        settings.dynamicAlarmFileIndex);
    };
    m_modified = m_modified || others(m_settings) != others(m_project.settings.alarms);
    m_project.settings.alarms = m_settings;
    RenumberActionReferences(m_project, m_formerIndexes);
    m_project.edit.pendingChangeLines += m_changeLines;
    return true;
}
