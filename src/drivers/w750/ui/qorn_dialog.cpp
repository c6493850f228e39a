#include "drivers/w750/ui/qorn_dialog.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "drivers/w750/qorn/program_upload.h"
#include "drivers/w750/ui/texts.h"
#include "drivers/w750/w750_driver.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/texts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/startup/startup_settings.h"
#include "toolkit/lists/dialogs/info_table_dialog.h"

namespace {

constexpr int PasswordLength = 8;
constexpr int HighestPort = 65535;
constexpr int PortWidth = 7;

const std::vector<ChoiceItem> SampleRates{{"1s", 1},    {"2s", 2},     {"5s", 5},   {"10s", 10},
                                          {"30s", 30},  {"1m", 60},    {"2m", 120}, {"5m", 300},
                                          {"10m", 600}, {"30m", 1800}, {"1h", 3600}};
const std::vector<ChoiceItem> FileSizes{{"1 hour", 1},  {"2 hours", 2},   {"3 hours", 3}, {"4 hours", 4},
                                        {"6 hours", 6}, {"12 hours", 12}, {"1 day", 24}};

/// The next longer one of the list.
Bound<int> OfferedSampleRate(float& rate)
{
    return {[&rate] {
                const auto found = std::ranges::find_if(
                    SampleRates, [&](const ChoiceItem& item) { return static_cast<float>(item.value) >= rate; });
                return found == SampleRates.end() ? SampleRates.back().value : found->value;
            },
            [&rate](int value) { rate = static_cast<float>(value); }};
}

Bound<int> OfferedFileSize(int& hours)
{
    return {[&hours] {
                const bool isOffered = std::ranges::find(FileSizes, hours, &ChoiceItem::value) != FileSizes.end();
                return isOffered ? hours : FileSizes.front().value;
            },
            [&hours](int value) { hours = value; }};
}

/// The rows of a table that compares the controller's settings with those of this program.
class ComparedSettings {
public:
    void Add(const QString& parameter, const QString& controller, const QString& program, bool highlighted)
    {
        QStringList cells{parameter, controller, program};
        for (QString& cell : cells) {
            if (highlighted)
                cell = DialogInfoTable::ColoredCell(cell, Color{0xC0C0FF});
        }
        lines += cells.join('\n');
    }
    void Add(const QString& parameter, const QString& controller, const QString& program)
    {
        Add(parameter, controller, program, controller != program);
    }

    QStringList lines{QStringList{"PARAMETER", LoadResourceText(text::Device), "ZELK"}.join('\n')};
};

QStringList CompareSettings(const QORNIdentity& controller, const W750DeviceInfo& settings)
{
    constexpr float FirstWithUpload = 1.385F;
    const QString nothing = " ---";
    const auto title = [](const Text& text) { return LoadResourceText(text); };
    const auto mode = [&title](int action) { return action != 0 ? QString("Stop") : title(text::QornRotating); };
    const auto onOff = [&title](bool on) { return title(on ? text::On : text::Off); };
    ComparedSettings table;
    table.Add(title(text::QornVersion), Format("%1.1f", controller.version), nothing, false);
    table.Add("Backup:", title(controller.backupActive ? text::CardBackupActive : text::CardBackupInactive), nothing,
              !controller.backupActive);
    table.Add("Sample rate:", Format("%gs", controller.sampleInterval), Format("%gs", settings.backupSampleRate));
    table.Add(title(text::QornFileSize), Format("%dh", controller.fileHours), Format("%dh", settings.backupFileSize));
    table.Add(title(text::ScriptModeColumn), mode(controller.lowDiskMode), mode(settings.lowDiskSpaceAction));
    table.Add(title(text::QornMarkers), QString::number(controller.markerCount), QString::number(settings.markerCount));
    if (controller.version < FirstWithUpload)
        return table.lines;
    table.Add("FTP", onOff(controller.ftpEnabled), onOff(settings.ftpUploadEnabled));
    table.Add("FTP-Server", controller.ftpServer, settings.ftpUploadServer);
    table.Add("FTP-Port", QString::number(controller.ftpPort), QString::number(settings.ftpUploadPort));
    table.Add("FTP-Directory", controller.ftpDirectory, settings.ftpUploadDirectory);
    return table.lines;
}

} // namespace

DialogW750QORN::DialogW750QORN(int deviceIndex, const W750DeviceInfo& settings, bool inUse)
    : XDialog("QORN"), m_index(deviceIndex), m_settings(settings), m_passwordInForce(settings.qornPassword)
{
    SetHelpContext(text::TopicW750.id);
    Body().Label("All settings are only applicable, if the I/O system is a 750-880/PFC200 controller running the "
                 "specific PLC program <QORN>");
    Form security = Body().Group("Security:").Row();
    security.Password(IdPassword, "QORN password:", m_settings.qornPassword).MaxLength(PasswordLength);
    security.Button(
        IdChangePassword, "Write new password to device and set in ZELK", [this] { ChangePassword(); }, Icon::Locked);
    AddBackup(Body().Group("SD card backup:"));
    Form download = Body().Group("FTP download from SD card or internal memory:").Row();
    download.Edit(IdFtpUser, "Login:", m_settings.loginUser);
    download.Password(IdFtpPassword, "Password:", m_settings.loginPassword);
    download.Number(IdFtpPort, "Port:", m_settings.ftpPort).Range(0, HighestPort).Width(PortWidth);
    AddProgram(Body().Group("User PLC program:").Row());
    AddOptions(Body().Group("Options:").Row(), inUse);
    AddButton(IdInfo, "Info...", [this] {
        if (SaveFields())
            ShowControllerInformation();
    })->SetBitmap(Icon::Information);
    AddButton(IdTestUpload, "FTP Upload Test", [this] { TestUpload(); });
}

void DialogW750QORN::AddBackup(Form form)
{
    form.Check(IdAutoBackup, "Start backup with start of project´s data acquisition (Auto backup)",
               m_settings.autoBackup);
    Form columns = form.Row();
    Form recording = columns.Column();
    recording.ChoiceOfValues(IdSampleRate, "Sample rate:", OfferedSampleRate(m_settings.backupSampleRate), SampleRates);
    recording.ChoiceOfValues(IdFileSize, "File size:", OfferedFileSize(m_settings.backupFileSize), FileSizes);
    recording.Choice(IdLowDiskSpace, "In case of low disk space:", m_settings.lowDiskSpaceAction,
                     {"Delete old files", "Stop saving"});
    Form upload = columns.Column();
    upload.Check(IdUpload, "Automatic FTP upload", m_settings.ftpUploadEnabled);
    const auto server = upload.Edit(IdUploadServer, "Server:", m_settings.ftpUploadServer);
    upload.Beside(server)
        .Number(IdUploadPort, "Port:", m_settings.ftpUploadPort)
        .Range(0, HighestPort)
        .Width(PortWidth);
    upload.Edit(IdUploadUser, "Login:", m_settings.ftpUploadUser);
    upload.Password(IdUploadPassword, "Password:", m_settings.ftpUploadPassword);
    upload.Edit(IdUploadDirectory, "Server directory:", m_settings.ftpUploadDirectory);
    Form buttons = form.Row();
    buttons.Button(
        IdStartBackup, "Start backup now or modify settings", [this] { StartBackup(); }, Icon::Start);
    buttons.Button(
        IdStopBackup, "Stop backup now", [this] { StopBackup(); }, Icon::Stop);
}

void DialogW750QORN::AddProgram(Form form)
{
    const auto file = form.Edit(IdCommandFile, "Command file:", m_settings.commandFile);
    form.Beside(file).BrowseButton(IdBrowse, [file] {
        if (const QString path = SelectFile({}, "QORN-Files", "qorn"); !path.isEmpty())
            file->setText(path);
    });
    form.Button(IdSendFile, "Upload file", [this] {
        if (SaveFields())
            TransferQornConfiguration(m_index, m_settings.commandFile);
    });
}

void DialogW750QORN::AddOptions(Form form, bool inUse)
{
    const auto useSetup =
        form.Check(IdUseSetup, "Use setup functionality (QORN 2.0)", m_settings.useSetupFunctions).SetEnabled(!inUse);
    const auto useMath = form.Check(IdUseMath, "Use math channels", m_settings.mathChannels);
    useMath.EnabledIf([useSetup, inUse] { return !inUse && useSetup->isChecked(); });
    useSetup.OnChange([useSetup, useMath] {
        if (!useSetup->isChecked())
            useMath->setChecked(false);
    });
    form.Stretch();
    if (Startup()->masterControl) {
        form.Button(IdSendProgram, "Upload QORN PLC program...", [this] {
            if (SaveFields())
                UploadQornPlcProgram(m_index, m_settings);
        });
    }
}

void DialogW750QORN::StartBackup()
{
    if (!SaveFields() || !ShowControllerInformation(text::QornSend))
        return;
    const int result = SendQornBackupCommand(m_index, m_settings, QornBackupAction::Start);
    if (result == QornAnswer::Done)
        TheAuditTrail().LogDeviceAction(m_index, LoadResourceText(text::QornBackupStarted));
    ShowQornResult(result);
}

void DialogW750QORN::StopBackup()
{
    if (AskQuestion(text::QornStopBackupQuestion) != REQ_CONFIRMED || !SaveFields())
        return;
    const int result = SendQornBackupCommand(m_index, m_settings, QornBackupAction::Stop);
    if (result == QornAnswer::Done)
        TheAuditTrail().LogDeviceAction(m_index, LoadResourceText(text::QornBackupStopped));
    ShowQornResult(result);
}

void DialogW750QORN::TestUpload()
{
    if (SaveFields())
        ShowQornResult(SendQornBackupCommand(m_index, m_settings, QornBackupAction::TestUpload));
}

void DialogW750QORN::ChangePassword()
{
    const std::optional<QString> before = ShowInputWindow({text::QornOldPassword, PasswordLength, XSI_PASSWORD});
    const std::optional<QString> now =
        before ? ShowInputWindow({text::QornNewPassword, PasswordLength, XSI_PASSWORD}) : std::nullopt;
    if (!now)
        return;
    if (ChangeQornPassword(m_index, m_settings, *before, *now) != QornAnswer::Done)
        return ServiceMessage(text::OperationFailed);
    // The controller has it, even if the user cancels the dialogs.
    W750Driver::SettingsOf(GetDevice(m_index)).qornPassword = *now;
    m_passwordInForce = m_settings.qornPassword = *now;
    FindControl<XEdit>(*this, IdPassword)->setText(*now);
    if (IsConfiguredDevice(m_index))
        SaveCfgFile();
    TheAuditTrail().LogDeviceAction(m_index, LoadResourceText(text::QornPasswordChanged));
    ServiceMessage(text::QornPasswordSet);
}

bool DialogW750QORN::ShowControllerInformation(const UiText& okText)
{
    if (!CheckDeviceCommunication(m_index, TestReport::OnFailure))
        return false;
    const QornDetection controller = FindQornController(m_index, m_settings);
    if (!controller.found) {
        const bool isRefused = controller.errorCode == QornAnswer::AccessDenied;
        ServiceMessage(isRefused ? text::AccessDenied : text::QornNotFound);
        return false;
    }
    DialogInfoTable table("Configuration", CompareSettings(controller.identity, m_settings), {150, 200, 200}, okText);
    return table.DoModal() == IdOk;
}
