#include "features/settings_sheet/settings_report.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/strings/exported_text.h"
#include "common/strings/mask_passwords.h"
#include "common/strings/number_lists.h"
#include "common/system/program_state.h"
#include "engine/acquisition/watchdog/watchdog.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "features/settings_sheet/setting_texts.h"

namespace {

class Report {
public:
    void Heading(const QString& title) { lines << QString() << "**" + title + ':'; }
    void Caption(const QString& label) { lines << '*' + label + ':'; }
    void Line(const QString& value) { lines << value; }

    void Value(const QString& label, const QString& value)
    {
        Caption(label);
        Line(value);
    }
    void Number(const QString& label, int value) { Value(label, QString::number(value)); }
    void Switch(const QString& label, bool on) { Value(label, OnOffText(on)); }
    void SwitchAnd(const QString& label, bool on, const QString& value) { Value(label, OnOffText(on) + ' ' + value); }
    void SwitchNaming(const QString& label, bool on, const QString& name)
    {
        Value(label, name.isEmpty() ? OnOffText(on) : Format("%s (%s)", OnOffText(on), name));
    }
    template <class Index>
    void Choice(const QString& label, Index index, const QStringList& names)
    {
        Value(label, names.value(static_cast<int>(index)));
    }

    QStringList lines;
};

void AddPreamble(Report& report, const BaseConfigInfo& config, const ProgramFolders& folders)
{
    report.Value("ZELK type", IsDataAcquisitionServer() ? "Data acquisition server" : "Client");
    report.Switch("System logging", config.systemLogging);
    std::vector<int> numbers = config.logNumbers;
    std::ranges::sort(numbers);
    report.Line(folders.logging + "   " + JoinIntRanges(numbers));
}

void AddCommon(Report& report, const BaseConfigInfo& config)
{
    const StartActions& start = config.start;
    report.Heading("Common");
    report.Value("Work space mode",
                 TheDeviceManagerSettings().projectMultiMode ? "Multiple projects" : "Single project");
    report.Choice("Smart menu", config.general.menuStyle, MenuStyleNames());
    report.Choice("Startup size", start.windowSize,
                  {"Standard", "Full size primary monitor", "Full size all monitors", "Last position"});
    report.Choice("Show project explorer", config.general.explorerPosition, {"Off", "Left", "Right"});
    const bool german = LastSettings()->language == static_cast<int>(ProgramLanguage::German);
    report.Value("Start language", german ? "German" : "English");
    report.Switch("Send PC time to instruments", config.devices.autoSetTime);
    report.Switch("Allow device suspension at start of measurement", config.devices.allowSuspensionAtStart);
    report.Choice("Alarm logging", config.alarms.logging.Raw(), AlarmLoggingNames());
    report.Switch("Hide login window automatically", config.general.hideLogin);
    report.Switch("Enable autostart feature", start.autostart);
    report.Switch("Suspend devices at startup", start.suspendSilentDevices);
    report.SwitchNaming("Load project list", start.loadProjectList, start.projectListFile);
    report.Switch("Start projects", start.startProjectList);
    report.SwitchNaming("Use multi project window layout", start.openLayout, start.layoutName);
    report.SwitchNaming("Run script", start.runScript, start.scriptFile);
}

void AddWatchdog(Report& report, const BaseConfigInfo& config)
{
    const WatchdogCardKind card = FoundWatchdogCard();
    report.Heading("Watchdog");
    report.Line(card == WatchdogCardKind::None ? "None" : card == WatchdogCardKind::Quancom ? "Quancom" : "Addidata");
    report.Switch("Allow Windows shutdown", config.general.allowShutdownWhileMeasuring);
    report.Value("Software watchdog timeout", Format("%ds", config.watchdog.softwareTimeoutSeconds));
}

void AddSchedulers(Report& report, const std::vector<GSInfo>& schedulers)
{
    report.Heading("Scheduler");
    for (const GSInfo& entry : schedulers) {
        report.lines << OnOffText(entry.active) << GlobalSchedulerTypeName(entry.type) << entry.schedule.Describe()
                     << entry.fileName;
    }
}

void AddBarcode(Report& report, const BarcodeSettings& barcode)
{
    report.Heading("Bar code");
    report.Value("Prefix", barcode.prefixCodes);
    report.Value("Suffix", barcode.suffixCodes);
    report.Value("Script", barcode.script);
}

void AddEcs(Report& report, const EcsSettings& ecs)
{
    report.Heading("ECS");
    report.Line(OnOffText(ecs.active));
    report.Number("Port", ecs.port);
    report.Switch("Modbus", ecs.protocol != EcsProtocol::Ascii);
    report.Switch("Ascii", ecs.protocol != EcsProtocol::Modbus);
    report.Choice("EOL", ecs.commandEnd,
                  {"None", Format("EOL character (%d)", ecs.endCharacter), Format("Length (%d)", ecs.commandLength)});
    report.Switch("Script", ecs.runScript);
    if (!ecs.script.isEmpty())
        report.Line(ecs.script);
}

void AddGraphic(Report& report, const DisplaySettings& display)
{
    report.Heading("Graphic");
    report.Value("Color", Format("%06X; %06X; %06X; %06X; %06X", display.backgroundPercent, display.axisPercent,
                                 display.gridPercent, display.cursorColor1, display.cursorColor2));
    report.Number("Line width", display.lineWidth);
    report.SwitchAnd("Fast display", display.fastDisplay, Format("Accuracy: %d", display.fastDisplayAccuracy));
    report.Choice("Default Y-Axis description", display.yAxisDescription, {"Comment", "Tag"});
    report.Number("Time font size", display.valueFontSize);
    report.Number("Description font size", display.axisFontSize);
    report.Switch("Show event text", display.showEventTexts);
    report.Switch("Show alarm ranges", display.showAlarmRanges);
    report.Switch("Show data value at marker", display.showValueAtMarkers);
    report.Caption("Channel curve info at mouse cursor");
    report.Switch("Device", display.curveInfo.Has(CurveInfo::Device));
    report.Switch("Channel", display.curveInfo.Has(CurveInfo::ChannelNumber));
    report.Switch("Name", display.curveInfo.Has(CurveInfo::Name));
    report.Switch("Tag", display.curveInfo.Has(CurveInfo::Tag));
    report.Switch("Comment", display.curveInfo.Has(CurveInfo::Comment));
    report.Switch("Value", display.curveInfo.Has(CurveInfo::Value));
}

void AddProject(Report& report, const BaseConfigInfo& config)
{
    const ProjectDefaults& projects = config.projects;
    const GapFillingSettings& gaps = config.gapFilling;
    report.Heading("Project");
    report.Number("Project online history", projects.onlineHistoryScans);
    report.Number("Write error buffer", projects.writeErrorBufferScans);
    report.Value("Disk low memory warning (MB)", Format("%g", projects.diskLowLimit / BytesPerDiskMegabyte));
    report.Number("Alarm buffer size", config.alarms.bufferEntries);
    report.Switch("Backup alarms", config.alarms.backupConditions);
    report.Switch("TCP/IP gap filling after reconnect", gaps.afterReconnect);
    report.Switch("Gap filling with device file", gaps.fromFiles);
    report.Switch("Fill gap after restart of project with no data", gaps.afterRestartWithoutData);
    report.Value("Import directory", gaps.importFolder);
    report.Value("Backup directory", gaps.backupFolder);
    report.Value("After import", gaps.deleteAfterImport ? "Delete files" : "Move file to backup");
    report.Switch("Daily data check with gap filling", gaps.dailyDataCheck);
    report.Number("Column width for numerical display", config.display.numericColumnChars);
    report.Choice("Alarm color", config.display.alarmColorMode, {"Limit", "Log file"});
    report.Switch("Hide templates", projects.hideEmptyTemplate);
    report.Switch("Hide template explorer", projects.hideTemplateInExplorer);
    report.Switch("Manual channel names", projects.manualChannelNames);
    report.Switch("Mark active line", projects.markActiveLine);
    report.Switch("Remember window layout", config.general.rememberWindowLayouts);
    report.Choice("Display sort mode", config.display.channelSortMode, {"Channel", "Tag"});
}

QString UserFilePlace(const UserFileSettings& file)
{
    if (file.useSharedFolder)
        return "Use network directory";
    return file.useKrs ? Format("Use KRS %s:%d  %ds", file.krsComputerName, file.krsPort, file.krsTimeoutSeconds)
                       : "Local";
}

QString DirectoryAdministrators(const UserAdminSettings& admin)
{
    QStringList parts;
    for (const AdministratorSlot& slot : admin.administrators)
        parts << Format("%d: %s", parts.size() + 1, slot.ldapLogin);
    return parts.join(';');
}

void AddAdmin(Report& report, const UserAdminSettings& admin, const UserFileSettings& file)
{
    using enum LoginOption;
    const Flags<LoginOption> options = admin.loginOptions;
    report.Heading("Admin");
    report.Number("Minimum password length", admin.minPasswordLength);
    report.Number("Automatic logout", admin.autoLogout ? admin.autoLogoutSeconds : 0);
    report.Value("Password renewal",
                 admin.passwordRenewal ? QString::number(admin.passwordRenewalDays) : OnOffText(false));
    report.Switch("Hide user id at login", options.Has(LOGIN_HIDE_USER_ID));
    report.Value("Inadmissable passwords", admin.inadmissiblePasswords.join(';'));
    report.Switch("Uppercase and lowercase letters required", options.Has(LOGIN_PWD_UPPER_LOWER));
    report.Switch("Disable user when login fails", admin.disableUserOnFailedLogins);
    report.Switch("Letters and digits required", options.Has(LOGIN_PWD_LETTERS_DIGITS));
    report.Switch("No names at login", options.Has(LOGIN_HIDE_USER_NAMES));
    report.Value("LDAP admins", DirectoryAdministrators(admin));
    report.Value("User administration", UserFilePlace(file));
    report.Switch("Write message to admin logfile", admin.adminLogToFile);
    report.SwitchAnd("Send email to", admin.adminLogToEmail, admin.adminEmailAddress);
    report.Switch("Check for same user administration", options.Has(LOGIN_CHECK_SAME_ADMINISTRATION));
    report.Value("Login", options.Has(LOGIN_LDAP) ? "LDAP" : "ZELK");
    report.Line(Format("%s:%d (%s) TLS: %s SSL: %s", admin.ldapServer, admin.ldapPort, admin.ldapBaseDn,
                       OnOffText(options.Has(LOGIN_LDAP_TLS)), OnOffText(options.Has(LOGIN_LDAP_SSL))));
    report.Switch("Use current Windows user for login", options.Has(LOGIN_WINDOWS_USER));
    report.SwitchAnd("Special account", admin.ldapUseSpecialAccount,
                     Format("Login: %s Domain: %s", admin.ldapAccountLogin, admin.ldapDomain));
    report.Switch("SSO", options.Has(LOGIN_SINGLE_SIGN_ON));
}

void AddDirectories(Report& report, const BaseConfigInfo& config, const ProgramFolders& folders)
{
    report.Heading("Directories");
    for (const DefaultFolder& folder : DefaultFolders())
        report.lines << folder.label << folder.Of(config, folders);
    report.lines << "Darwin:" << config.folders.darwinSetupProgram << "DX:" << config.folders.dxSetupProgram;
    report.SwitchAnd("Alternative saving directory", config.folders.useAlternativeSaving,
                     config.folders.alternativeSaving);
}

void AddMessages(Report& report, const BaseConfigInfo& config)
{
    const AlarmOptions& alarms = config.alarms;
    const MessageSettings& messages = config.messages;
    const QStringList sounds = {"None", "Short beep", "Play sound", "Play sound until ack"};
    report.Heading("Messages");
    report.Switch("Open alarm window automatically", alarms.openWindow);
    report.Switch("Save comment with alarm acknowledge", alarms.commentOnAcknowledge);
    report.Switch("Disable screen saver", alarms.disableScreenSaver);
    report.Switch("Message before stop, if alarms not acknowledged", alarms.askBeforeStopIfUnacknowledged);
    report.Value("Alarm sound", sounds.value(static_cast<int>(alarms.sound)) + ' ' + alarms.soundFile);
    report.Switch("Open message window automatically", messages.openWindow);
    report.Number("Maximum number of online messages", messages.maxMessages);
    report.Number("Transmission errors before error message", config.devices.ErrorsBeforeMessage());
    const QStringList names = MessageGroupNames();
    for (int index = 0; index < MessageGroupCount; ++index) {
        const MessageGroupInfo& group = messages.groups[index];
        report.Line(
            Format("%s: Output %s; Email: %s; Script %s", names[index], group.output, group.email, group.script));
    }
    report.Number("Output pulse length", messages.outputPulseSeconds);
    report.Value("Common device error output", messages.deviceErrorOutput);
}

void AddNetwork(Report& report, const BaseConfigInfo& config, const ProgramFolders& folders)
{
    report.Heading("Network");
    report.Switch("Local project configuration", folders.useLocalConfig);
    report.Value("Path to local configuration", folders.localConfig);
    report.Switch("Always write to local path", config.projects.alwaysWriteToLocalPath);
    report.Switch("String replacement", folders.useReplacements);
    for (const W_FileReplacementInfo& pair : folders.replacements) {
        if (!pair.from.isEmpty())
            report.Line(pair.from + " --> " + pair.to);
    }
    report.Value("Path replacement for batchfiles", config.batch.originalPath + " --> " + config.batch.replacementPath);
    report.Caption("Pathes to server window layouts");
    report.lines << config.general.windowLayoutSearchPaths;
}

void AddRemote(Report& report, const RemoteSettings& remote)
{
    report.Heading("ZServ");
    report.Line(Format("Port: %d,  Timeout: %d", remote.port, remote.timeoutSeconds));
    report.Caption("Remote computers");
    for (const ZServConnection& server : remote.connections) {
        if (!server.computer.isEmpty()) {
            report.Line(Format("%s %s %s %s", OnOffText(server.enabled), server.computer, server.originalPath,
                               server.replacementPath));
        }
    }
    report.Number("History", remote.historyScans);
    report.Number("Update time [s]", remote.updateSeconds);
    report.Caption("Search pathes");
    for (const QString& path : remote.searchPaths) {
        if (!path.isEmpty())
            report.Line(path);
    }
}

void AddSmsAndEmail(Report& report, const SmsSettings& sms, const EmailSettings& email)
{
    report.Heading("SMS/Email");
    report.Switch("Enable SMS", sms.active);
    report.Number("Delay", sms.waitSeconds);
    report.Number("Retries", sms.retries);
    report.Value("Interface", SmsInterfaceText(sms));
    report.Switch("Enable emails", email.enabled);
    report.Value("Host name", email.ownHostName);
    report.Value("Address", email.sender);
    report.Value("Server", email.server);
    report.Number("Port", email.port);
    report.Switch("SSL", email.useSsl);
    report.Number("Retries", email.retries);
    report.Number("Delay", email.waitSeconds);
}

void AddBatch(Report& report, const BatchSettings& batch)
{
    report.Heading("Batch");
    report.SwitchAnd("Load session at startup", batch.loadSessionAtStart, batch.sessionFile);
    report.Switch("Start session", batch.startSession);
    report.Switch("Load session batch database", batch.loadSessionDatabase);
    report.SwitchAnd("Load specific database", batch.loadDatabaseAtStart, batch.startupDatabase);
    report.Choice("Action on double click", batch.clickAction, BatchClickActionNames());
    report.Switch("Close batch with close of last window", batch.closeWithLastWindow);
}

void AddLibraries(Report& report, const CustomDllSlots& libraries)
{
    report.Heading("DLLs");
    for (int number = 1; const CustomDllSlot& library : libraries) {
        report.Line(Format("DLL %d: %s %s", number++, OnOffText(library.active), library.path));
        if (!library.functions.empty())
            report.Caption("Functions");
        for (const DLLFunctionInfo& function : library.functions) {
            report.Line(
                Format("%s (%s)", function.name, DllReturnTypeNames().value(static_cast<int>(function.returnType))));
            report.Caption("Parameters");
            for (const DllParameterType type : function.parameterTypes)
                report.Line(DllParameterTypeNames().value(static_cast<int>(type)));
        }
    }
}

void AddRecordOptions(Report& report, Flags<AuditTrailFlag> flags)
{
    report.Heading("ERES");
    for (const RecordOption& option : RecordOptions())
        report.Switch(option.label, flags.Has(option.flag));
}

void AddProcessMonitor(Report& report, const ProcessMonitorSettings& monitor)
{
    report.Heading("PMON");
    report.Switch("Full screen", monitor.fullScreen);
    report.SwitchAnd("Maximum window size", !monitor.fullScreen, QString::number(monitor.maxDockedSize));
    report.Value("Background color", Format("#%X", monitor.background));
    report.Choice("Docking position", monitor.side, DockSideNames());
    report.Choice("Display PMON", monitor.opening, {"With START of measurement", "After OPENing project"});
    report.Value("Project display", monitor.tabbed ? "Projects selectable by tabs" : "All projects together");
    report.Value("Grid resolution", Format("x: %d  y: %d", monitor.gridX, monitor.gridY));
}

void AddWeb(Report& report, const WebSettings& web)
{
    report.Heading("Web server");
    report.Switch("Enable web server", web.active);
    report.Number("Port", web.port);
    report.Value("Root directory for web pages", web.rootFolder);
    report.Value("First page to load", web.startPage);
    report.SwitchAnd("Refresh dynamic items", web.refresh, Format("%gs", web.refreshSeconds));
    report.Switch("Display login screen", web.showLogin);
    report.Switch("Enable channel access by group", web.channelAccessByGroup);
    report.Value("Text for not available items", web.notAvailableText);
}

void AddConnection(Report& report, int number, bool active, const QString& connection)
{
    report.Line(Format("%d: %s %s", number, OnOffText(active), MaskPasswords(connection)));
}

void AddClouds(Report& report, const BaseConfigInfo& config)
{
    report.Heading("Cloud");
    for (int number = 1; const CloudInfo& cloud : config.cloudConnections)
        AddConnection(report, number++, cloud.active, cloud.url);
}

void AddDatabases(Report& report, const BaseConfigInfo& config)
{
    report.Heading("SQL");
    for (int number = 1; const SQLInfo& sql : config.sqlConnections)
        AddConnection(report, number++, sql.active, sql.connectionString);
}

} // namespace

QStringList BuildSettingsReport()
{
    const auto settings = Settings();
    const BaseConfigInfo& config = *settings;
    const ProgramFolders folders = GetProgramFolders();
    Report report;
    if (CheckUserRight(Right::PasswordSettings))
        AddPreamble(report, config, folders);
    if (CheckUserRight(Right::GeneralSettings)) {
        AddCommon(report, config);
        AddWatchdog(report, config);
        AddSchedulers(report, config.globalSchedulers);
        AddBarcode(report, config.barcode);
        AddEcs(report, config.ecs);
    }
    if (CheckUserRight(Right::GraphicSettings))
        AddGraphic(report, config.display);
    if (CheckUserRight(Right::ProjectSettings))
        AddProject(report, config);
    if (CheckUserRight(Right::AdminSettings))
        AddAdmin(report, Users()->settings, config.userFile);
    if (CheckUserRight(Right::DirectorySettings))
        AddDirectories(report, config, folders);
    if (CheckUserRight(Right::MessageSettings))
        AddMessages(report, config);
    if (CheckUserRight(Right::NetworkSettings))
        AddNetwork(report, config, folders);
    if (CheckUserRight(Right::ZServSettings))
        AddRemote(report, config.remote);
    if (CheckUserRight(Right::SmsEmailSettings))
        AddSmsAndEmail(report, config.sms, config.email);
    if (CheckUserRight(Right::BatchSettings))
        AddBatch(report, config.batch);
    if (CheckUserRight(Right::DllSettings))
        AddLibraries(report, config.dllSlots);
    if (CheckUserRight(Right::EresSettings))
        AddRecordOptions(report, config.auditTrailFlags);
    if (CheckUserRight(Right::ProcessMonitorSettings))
        AddProcessMonitor(report, config.processMonitor);
    if (CheckUserRight(Right::WebServerSettings))
        AddWeb(report, config.web);
    if (CheckUserRight(Right::CloudSettings))
        AddClouds(report, config);
    if (CheckUserRight(Right::SqlSettings))
        AddDatabases(report, config);
    return report.lines;
}

bool WriteSettingsReport(const QString& path)
{
    return WriteWholeFile(path, ToExportedText(BuildSettingsReport().join('\n') + '\n'));
}
