#include "features/settings_sheet/ui/pages/pages.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/format.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/files/file_selection.h"
#include "features/settings_sheet/setting_texts.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/settings_sheet/ui/page_controls.h"
#include "features/settings_sheet/ui/texts.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/dialogs/settings_controls.h"

namespace {

enum : int {
    IdAlarmWindow = 3528,
    IdScreenSaver = 4153,
    IdComment = 3900,
    IdAskBeforeStop = 2974,
    IdSound = 4222,
    IdSoundFile = 3799,
    IdBrowseSound = 3965,
    IdMessageWindow = 3531,
    IdMaxMessages = 3204,
    IdErrorCount = 3502,
    IdGroups = 4049,
    IdPulseLength = 3496,
    IdCommonOutput = 3868
};

enum Column : int {
    Group,
    Output,
    Email,
    Script
};

constexpr int FewestMessages = 20;
constexpr int MostMessages = 10000;
constexpr int MessageDigits = 5;
constexpr int NumberWidth = 9;
constexpr int DropDownRows = 10;
constexpr int Bold = 1;
constexpr auto NoOutput = "-----";

QStringList OutputChoices()
{
    return QStringList{NoOutput} + OfferedNames(DigitalOutputList());
}

/// An output that was never set is shown as none, which is no change.
void StoreOutput(QString& output, const QString& chosen)
{
    if (!output.isEmpty() || chosen != NoOutput)
        output = chosen;
}

bool PlaysFile(AlarmSound sound)
{
    return sound == AlarmSound::PlayFile || sound == AlarmSound::PlayFileUntilAcknowledged;
}

class ConfigMessagePage : public ConfigPage {
public:
    explicit ConfigMessagePage(ConfigSheetOutcome& sheetOutcome)
        : ConfigPage("Messages", sheetOutcome, text::TopicMessageSettings.id)
    {
        AddAlarms(Body().Group("Alarm messages:"));
        AddMessages(Body().Group("System and device messages:"));
    }

private:
    void AddAlarms(Form form)
    {
        AlarmOptions& alarms = config.alarms;
        Form switches = form.Row();
        Form left = switches.Column();
        Form right = switches.Column();
        left.Check(IdAlarmWindow, "Open alarm window automatically", alarms.openWindow);
        left.Check(IdScreenSaver, "Disable screen saver in case of alarms", alarms.disableScreenSaver);
        right.Check(IdComment, "Save comment with alarm acknowledge", alarms.commentOnAcknowledge);
        right.Check(IdAskBeforeStop, "Message before stop, if alarms not acknowledged",
                    alarms.askBeforeStopIfUnacknowledged);
        const auto sound =
            form.Choice(IdSound, "Alarm sound:", alarms.sound,
                        {"None", "Short beep", "Play soundfile (.wav)", "Play soundfile (.wav) until acknowledged"});
        AddPathField(form, IdSoundFile, IdBrowseSound, "Sound file:", alarms.soundFile, SelectSoundFile)
            .MaxLength(MaxSettingsPathLength)
            .EnabledIf([sound] { return PlaysFile(static_cast<AlarmSound>(sound->currentIndex())); });
    }

    void AddMessages(Form form)
    {
        MessageSettings& messages = config.messages;
        form.Check(IdMessageWindow, "Open message window automatically", messages.openWindow);
        form.Number(IdMaxMessages, "Maximum number of online messages:", messages.maxMessages)
            .Range(FewestMessages, MostMessages)
            .MaxLength(MessageDigits)
            .Unit("(max. 10000)");
        QStringList counts;
        for (const int count : DeviceOptions::ErrorCounts)
            counts.append(QString::number(count));
        form.Choice(IdErrorCount, "Create device error message after", config.devices.errorSensitivity, counts)
            .Width(NumberWidth)
            .Unit("transmission error(s).");
        AddGroupList(form);
        form.Number(IdPulseLength, "Output pulse length:", messages.outputPulseSeconds).Unit("seconds");
        const auto common = form.Choice(IdCommonOutput, "Common output for device errors:", {}, {});
        AddExchange([common, &messages] { FillDigitalOutputCombo(*common, messages.deviceErrorOutput); },
                    [common, &messages] { StoreOutput(messages.deviceErrorOutput, common->currentText()); });
    }

    void AddGroupList(Form form)
    {
        m_groups = form.Add(IdGroups, new SettingsList(MessageGroupCount));
        m_groups->AddColumn("Message group", 135);
        m_groups->AddColumn("Output", 120);
        m_groups->AddColumn("Email", 150);
        m_groups->AddColumn("Script", 150);
        m_groups->StretchColumn(Script);
        m_groups->onButton = [](int, int) { return SelectScriptFile(); };
        ExchangeList(
            *this, *m_groups, [this] { FillGroups(); }, [this] { StoreGroups(); });
    }

    void FillGroups()
    {
        const QStringList outputs = OutputChoices();
        for (const QString& name : MessageGroupNames()) {
            const int row = m_groups->AddRow({name});
            const MessageGroupInfo& group = config.messages.groups[row];
            m_groups->SetCellState(row, Group, Bold);
            m_groups->SetCellComboByText(row, Output, true, WithChosen(outputs, {group.output}), DropDownRows,
                                         group.output, true);
            m_groups->SetEditableCell(row, Email, group.email);
            m_groups->SetEditableCell(row, Script, group.script);
            m_groups->SetCellButton(row, Script, ButtonZone::RightEnd);
        }
    }

    void StoreGroups()
    {
        for (int row = 0; MessageGroupInfo & group : config.messages.groups) {
            StoreOutput(group.output, m_groups->GetCellText(row, Output));
            if (const QString email = m_groups->GetCellText(row, Email).toUpper(); email != group.email.toUpper())
                group.email = email;
            group.script = m_groups->GetCellText(row++, Script);
        }
    }

    bool OnValidate() override
    {
        if (PlaysFile(config.alarms.sound) && !FileExists(config.alarms.soundFile)) {
            ShowFileNotFound(config.alarms.soundFile);
            return false;
        }
        return std::ranges::all_of(config.messages.groups, CheckEmailAddressList, &MessageGroupInfo::email);
    }

    void OnCommit() override
    {
        CommitAlarms(config.alarms, before.alarms);
        const MessageSettings& now = config.messages;
        const MessageSettings& old = before.messages;
        if (AuditSwitch("(Messages) Automatic message window: %s (%s)", now.openWindow, old.openWindow) &&
            now.openWindow)
            Connected<RemoteClient>().ZClientConnectServers();
        AuditChange("(Messages) : Maximum online messages: %d (%d)", now.maxMessages, old.maxMessages);
        for (int row = 0; const QString& name : MessageGroupNames()) {
            AuditGroup(name, now.groups[row], old.groups[row]);
            ++row;
        }
        if (now.deviceErrorOutput != old.deviceErrorOutput) {
            ReplaceMessageOutput(old.deviceErrorOutput);
            Audit("(Messages) Common output for device errors");
        }
        if (HasAudited())
            SetChangedMark();
    }

    void CommitAlarms(const AlarmOptions& now, const AlarmOptions& old)
    {
        if (AuditSwitch("(Messages) Automatic alarm window: %s (%s)", now.openWindow, old.openWindow) && now.openWindow)
            Connected<RemoteClient>().ZClientReconnectServers();
        AuditSwitch("(Messages) Disable screen saver: %s (%s)", now.disableScreenSaver, old.disableScreenSaver);
        AuditSwitch("(Messages) ACK message before stop %s (%s)", now.askBeforeStopIfUnacknowledged,
                    old.askBeforeStopIfUnacknowledged);
    }

    void AuditGroup(const QString& name, const MessageGroupInfo& now, const MessageGroupInfo& old)
    {
        for (const auto& [what, field] :
             {std::pair("output", &MessageGroupInfo::output), std::pair("email", &MessageGroupInfo::email),
              std::pair("script", &MessageGroupInfo::script)}) {
            if (now.*field != old.*field)
                Audit(Format("(Messages) Group <%s> %s: %s (%s)", name, what, now.*field, old.*field));
        }
    }

    Field<SettingsList> m_groups;
};

} // namespace

void AddMessagePage(ConfigSheet& sheet)
{
    sheet.MakePage<ConfigMessagePage>(sheet.outcome);
}
