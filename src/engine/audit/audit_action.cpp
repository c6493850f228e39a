#include "engine/audit/audit_action.h"

#include "engine/audit/texts.h"

namespace {

struct ActionWording {
    AuditAction action;
    const char* wording;
};

constexpr ActionWording Wordings[] = {
    {AuditAction::Login, "Login"},
    {AuditAction::Logout, "Logout"},
    {AuditAction::ProjectSaved, "Project saved"},
    {AuditAction::ProjectOpened, "Project opened"},
    {AuditAction::ProjectClosed, "Project closed"},
    {AuditAction::ProjectChanged, "Project configuration changed"},
    {AuditAction::ProjectCopied, "Project copied"},
    {AuditAction::ProjectsCombined, "Projects combined"},
    {AuditAction::AutoFilesCombined, "AutoFiles combined"},
    {AuditAction::ProjectReturnedHome, "Data on alternative drive added to project"},
    {AuditAction::ProjectRemoved, "Project removed"},
    {AuditAction::DataDeleted, "Measured data deleted"},
    {AuditAction::EventLogDeleted, "Event log deleted"},
    {AuditAction::AlarmHistoryDeleted, "Alarm history deleted"},
    {AuditAction::DynamicAlarmFileCreated, "Dynamic alarm file created"},
    {AuditAction::DynamicAlarmFileEdited, "Dynamic alarm file opened for editing"},
    {AuditAction::DynamicAlarmFileDeleted, "Dynamic alarm file deleted"},
    {AuditAction::AlarmCheckSuspended, "Alarm checking suspended"},
    {AuditAction::AlarmCheckResumed, "Alarm checking resumed"},
    {AuditAction::MemoryCardImported, "Memory card imported"},
    {AuditAction::DataImported, "File download"},
    {AuditAction::ChannelDataExported, "Channel data exported"},
    {AuditAction::LimitExceedingsExported, "Limit exceedings exported"},
    {AuditAction::PasswordChanged, "Password changed"},
    {AuditAction::SmartQuit, "Smart quit"},
    {AuditAction::ProgramEnded, "End of program"},
    {AuditAction::MeasurementStarted, "Data acquisition started"},
    {AuditAction::MeasurementStopped, "Data acquisition stopped"},
    {AuditAction::MeasurementTested, "Data acquisition test"},
    {AuditAction::UserEvent, "User event"},
    {AuditAction::GlobalAlarmFileDeleted, "Global alarm file removed"},
    {AuditAction::AlarmAcknowledged, "Alarm acknowledged"},
    {AuditAction::UserFunctionFileModified, "User function file modified"},
    {AuditAction::PolynomialFileModified, "Polynomial file modified"},
    {AuditAction::TimeMeasurementFileSaved, "Time measurement file saved"},
    {AuditAction::PhoneBookChanged, "Phone book changed"},
    {AuditAction::ModemConnected, "Remote connection dialled"},
    {AuditAction::ModemDisconnected, "Remote connection ended"},
    {AuditAction::ScriptStarted, "Script started"},
    {AuditAction::BatchSessionCreated, "New batch session"},
    {AuditAction::BatchSessionLoaded, "Batch session loaded"},
    {AuditAction::BatchSessionStarted, "Batch session started"},
    {AuditAction::BatchRestarted, "Batch restarted"},
    {AuditAction::SettingsModified, "ZELK settings modified"},
    {AuditAction::SerialPortChanged, "Serial port settings changed"},
    {AuditAction::DeviceAdded, "Device added"},
    {AuditAction::DeviceRemoved, "Device removed"},
    {AuditAction::SetupReceived, "Setup received"},
    {AuditAction::SetupSent, "Setup sent"},
    {AuditAction::SetupEdited, "Setup edited"},
    {AuditAction::CommandSent, "Command sent"},
    {AuditAction::DeviceSettingChanged, "Device setting changed"},
    {AuditAction::MeasurementPaused, "Data acquisition paused"},
    {AuditAction::MeasurementContinued, "Data acquisition continued"},
    {AuditAction::ToolbarScriptChanged, "Toolbar script changed"},
    {AuditAction::PageLayoutSaved, "Page layout saved"},
    {AuditAction::DeviceAlarmChanged, "Device alarm changed"},
    {AuditAction::DeviceSuspensionChanged, "Device suspension changed"},
    {AuditAction::DataGapFilled, "Data gap filled"},
    {AuditAction::ManualSaving, "Manual saving"},
    {AuditAction::ChannelEvent, "Channel event"},
    {AuditAction::WebLogin, "Web login"},
    {AuditAction::AlarmSoundSwitchedOff, "Alarm sound switched off"},
    {AuditAction::ScriptEntry, "User entry"},
    {AuditAction::DeviceBackupModeChanged, "Device backup mode changed"},
    {AuditAction::PrinterChanged, "Printer changed"},
    {AuditAction::ServiceInstalled, "Service installed"},
    {AuditAction::ServiceRemoved, "Service removed"},
    {AuditAction::ServiceStarted, "Service started"},
    {AuditAction::ServiceStopped, "Service stopped"},
    {AuditAction::CentralServerChanged, "KRS settings changed"},
    {AuditAction::DeviceFileUploaded, "Device file uploaded"},
    {AuditAction::ManualValueChanged, "Manual value changed"},
    {AuditAction::DeviceAlarmAcknowledgementChanged, "Device alarm acknowledgement changed"},
    {AuditAction::AlarmCommentChanged, "Alarm comment changed"},
};

} // namespace

QString AuditActionText(AuditAction action)
{
    if (action == AuditAction::ProgramStarted)
        return LoadResourceText(text::ProgramStartAction);
    for (const ActionWording& entry : Wordings) {
        if (entry.action == action)
            return entry.wording;
    }
    return QString::number(static_cast<int>(action));
}
