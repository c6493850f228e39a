#include "engine/settings/program/config_keys.h"

#include "common/files/crc_trailer.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "engine/settings/program/config_sections.h"
#include "engine/settings/stored_lines.h"

#include <algorithm>
#include <climits>
#include <functional>

namespace {

constexpr int MaxTextLength = 299;
constexpr int MaxPercent = 100;
constexpr int MaxStaticColumns = 4;

/// A key that is bound to its setting.
struct ConfigKey {
    QByteArray name;
    std::function<QByteArray()> format; ///< the value lines; nothing leaves the key out
    std::function<void(TextCursor&)> read;
    const char* lineEnd = "\r\n";
};

using ConfigKeys = std::vector<ConfigKey>;

/// Many keys begin with a control byte.
QByteArray Marked(const char* name)
{
    return '\x01' + QByteArray(name);
}

QByteArray NumberLine(int value)
{
    return FormatBytes("%d\r\n", value);
}

int TakeNumber(TextCursor& cursor)
{
    return LeadingInt(cursor.TakeLine());
}

/// For a number, a switch or a code.
template <class T>
ConfigKey Number(const QByteArray& name, T& field)
{
    return {name, [&field] { return NumberLine(static_cast<int>(field)); },
            [&field](TextCursor& cursor) { field = static_cast<T>(TakeNumber(cursor)); }};
}

/// For a number that serves as an index, a size or a divisor.
template <class T>
ConfigKey Bounded(const QByteArray& name, T& field, T lowest, T highest)
{
    ConfigKey key = Number(name, field);
    key.read = [=, &field](TextCursor& cursor) {
        field = std::clamp(static_cast<T>(TakeNumber(cursor)), lowest, highest);
    };
    return key;
}

template <class Enum>
ConfigKey Choice(const QByteArray& name, Enum& field, Enum last)
{
    return Bounded(name, field, Enum{}, last);
}

ConfigKey Positive(const QByteArray& name, int& field)
{
    return Bounded(name, field, 1, INT_MAX);
}

ConfigKey Percent(const QByteArray& name, int& field)
{
    return Bounded(name, field, 0, MaxPercent);
}

ConfigKey NumberWithSpares(const QByteArray& name, int& field)
{
    ConfigKey key = Number(name, field);
    key.format = [&field] { return FormatBytes("%d,0,0,0,0\r\n", field); };
    return key;
}

ConfigKey Real(const QByteArray& name, float& field)
{
    return {name, [&field] { return FormatBytes("%f\r\n", field); },
            [&field](TextCursor& cursor) { field = static_cast<float>(LeadingDouble(cursor.TakeLine())); }};
}

ConfigKey LongText(const QByteArray& name, QString& field)
{
    return {name, [&field]() -> QByteArray { return OneLine(field) + "\r\n"; },
            [&field](TextCursor& cursor) { field = cursor.TakeText(); }};
}

ConfigKey ShortText(const QByteArray& name, QString& field)
{
    ConfigKey key = LongText(name, field);
    key.read = [&field](TextCursor& cursor) { field = cursor.TakeText(0, MaxTextLength); };
    return key;
}

/// An empty line leaves the standard folder, or its files would land in the root folder.
ConfigKey Folder(const QByteArray& name, QString& field)
{
    ConfigKey key = LongText(name, field);
    key.read = [&field](TextCursor& cursor) {
        if (const QString folder = cursor.TakeText(0, MaxTextLength); !folder.trimmed().isEmpty())
            field = folder;
    };
    return key;
}

ConfigKey Scrambled(const QByteArray& name, QString& field)
{
    return {name, [&field]() -> QByteArray { return ScrambleToHex(field) + "\r\n"; },
            [&field](TextCursor& cursor) { field = UnscrambleFromHex(cursor.TakeLine()); }};
}

/// Only the `known` bits are kept.
template <class Enum>
ConfigKey FlagWord(const QByteArray& name, Flags<Enum>& field, std::uint32_t known = UINT32_MAX)
{
    return {name, [&field, known] { return NumberLine(static_cast<int>(field.Raw() & known)); },
            [&field, known](TextCursor& cursor) {
                field = Flags<Enum>::FromRaw(static_cast<std::uint32_t>(TakeNumber(cursor)) & known);
            }};
}

/// One bit of a word of unrelated switches.
struct SwitchBit {
    int bit;
    bool* field;
    bool inverted = false;
};

ConfigKey Switches(const QByteArray& name, const std::vector<SwitchBit>& bits)
{
    const auto format = [bits] {
        int word = 0;
        for (const SwitchBit& entry : bits)
            word |= (*entry.field != entry.inverted ? 1 : 0) << entry.bit;
        return NumberLine(word);
    };
    const auto read = [bits](TextCursor& cursor) {
        const int word = TakeNumber(cursor);
        for (const SwitchBit& entry : bits)
            *entry.field = ((word >> entry.bit & 1) != 0) != entry.inverted;
    };
    return {name, format, read};
}

template <class T>
ConfigKey Section(const QByteArray& name, T& field, QByteArray (*format)(const T&), void (*read)(TextCursor&, T&))
{
    return {name, [&field, format] { return format(field); },
            [&field, read](TextCursor& cursor) { read(cursor, field); }};
}

ConfigKey WithBareLineFeed(ConfigKey key)
{
    key.lineEnd = "\n";
    return key;
}

ConfigKey WrittenIf(bool written, ConfigKey key)
{
    if (!written)
        key.format = nullptr;
    return key;
}

ConfigKey FirstSwitches(BaseConfigInfo& s)
{
    return Switches(Marked("FLAGS:"), {{0, &s.systemLogging},
                                       {1, &s.display.showEventTexts},
                                       {2, &s.display.showAlarmRanges},
                                       {3, &s.batch.loadSessionDatabase},
                                       {4, &s.batch.loadDatabaseAtStart},
                                       {5, &s.projects.manualChannelNames},
                                       {6, &s.projects.hideTemplateInExplorer},
                                       {7, &s.projects.markActiveLine},
                                       {8, &s.batch.closeWithLastWindow},
                                       {9, &s.alarms.backupConditions},
                                       {10, &s.devices.allowSuspensionAtStart},
                                       {11, &s.gapFilling.afterRestartWithoutData},
                                       {12, &s.web.channelAccessByGroup},
                                       {13, &s.projects.alwaysWriteToLocalPath},
                                       {14, &s.general.allowShutdownWhileMeasuring},
                                       {15, &s.general.rememberWindowLayouts}});
}

ConfigKey SecondSwitches(BaseConfigInfo& s)
{
    return Switches(Marked("FLAGS2:"), {{0, &s.gapFilling.dailyDataCheck},
                                        {1, &s.display.showValueAtMarkers},
                                        {.bit = 3, .field = &s.alarms.askBeforeStopIfUnacknowledged, .inverted = true},
                                        {4, &s.devices.noPing},
                                        {5, &s.gapFilling.checkAlarms},
                                        {6, &s.projects.showSaveMode}});
}

// The tables below are in the order of the file.

ConfigKeys StartAndFolderKeys(BaseConfigInfo& s, ProgramFolders& folders)
{
    return {
        Number(Marked("VERSION:"), s.version),
        Number(Marked("ZELKTYPE:"), s.general.operationMode),
        Number("ALARMWINDOW:", s.alarms.openWindow),
        Number("MESSAGEWINDOW:", s.messages.openWindow),
        Number("AUTOSTART:", s.start.autostart),
        Number("LOCALCONFIG:", folders.useLocalConfig),
        LongText("LOCALPATH:", folders.localConfig),
        Section("REPLACEMENT:", folders, FormatReplacements, ReadReplacements),
        Percent("BKCOLOR:", s.display.backgroundPercent),
        Percent("XCOLOR:", s.display.axisPercent),
        Percent("GRIDCOLOR:", s.display.gridPercent),
        Choice("YAXISDEFAULT:", s.display.yAxisDescription, YAxisDescription::Tag),
        Number("LINEWIDTH:", s.display.lineWidth),
        Positive("MAXHISTORY:", s.projects.onlineHistoryScans),
        Positive("MAXMESSAGES:", s.messages.maxMessages),
        Number(Marked("OUTPUTPULSETIME:"), s.messages.outputPulseSeconds),
        Number(Marked("STARTUPLOADPROJECTLIST:"), s.start.loadProjectList),
        Number(Marked("STARTUPSTARTPROJECTLIST:"), s.start.startProjectList),
        Number(Marked("STARTUPLAYOUT:"), s.start.openLayout),
        ShortText(Marked("STARTUPLAYOUTNAME:"), s.start.layoutName),
        FlagWord(Marked("AUDITTRAILFLAGS:"), s.auditTrailFlags),
        Number(Marked("STARTUPSCRIPT:"), s.start.runScript),
        ShortText(Marked("STARTUPPLFILENAME:"), s.start.projectListFile),
        ShortText(Marked("STARTUPSCRIPTFILENAME:"), s.start.scriptFile),
        Folder("PROJECTDIR:", folders.projects),
        Folder("TEMPLATEDIR:", s.folders.templates),
        Folder("MATHDIR:", folders.math),
        Folder("EXPORTDIR:", folders.exports),
        Folder("LAYOUTDIR:", folders.layouts),
        Folder("SETUPDIR:", folders.setups),
        Folder("IMPORTDIR:", folders.imports),
        ShortText("DXDIR:", s.folders.dxSetupProgram),
        ShortText("DARWINDIR:", s.folders.darwinSetupProgram),
        ShortText("ALTERNATIVESAVINGDIR:", s.folders.alternativeSaving),
        Number("CURSORCOLOR1:", s.display.cursorColor1),
        Number("CURSORCOLOR2:", s.display.cursorColor2),
        Folder(Marked("STORAGEDIR"), s.folders.batchExternalStorage),
        Folder(Marked("COSTSDIR"), s.folders.costs),
    };
}

ConfigKeys MessagingKeys(BaseConfigInfo& s, ProgramFolders& folders)
{
    return {
        Section("ZSERVCONNECTION:", s, FormatServerConnections, ReadServerConnections),
        Number("SMSACTIVE:", s.sms.active),
        Number("SMSCTYPE", s.sms.connectionType),
        ShortText("SMSSERVICECENTER:", s.sms.serviceCentre),
        ShortText("SMSMODEM:", s.sms.modem),
        Number("RETRY:", s.sms.retries),
        Number("SMSWAIT:", s.sms.waitSeconds),
        Number("SMSPROTOCOL:", s.sms.protocol),
        ShortText("SMSIP", s.sms.networkAddress),
        Number("SMSPORTTYPE", s.sms.portType), // must be tried before the next key, which is its beginning
        Number("SMSPORT", s.sms.port),
        Number("ALLDEVICES:", s.devices.allDevices),
        Number("AUTOSETTIME:", s.devices.autoSetTime),
        Bounded("PCSTATICCOLUMNS:", s.projects.staticColumns, 0, MaxStaticColumns),
        Number("USEALTERNATIVEDIR:", s.folders.useAlternativeSaving),
        FlagWord("ALARMLOGGINGMODE:", s.alarms.logging,
                 Flags<AlarmLogging>{AlarmLogging::ProjectFile, AlarmLogging::GlobalFile}.Raw()),
        Positive("SAVEERRORSCANS:", s.projects.writeErrorBufferScans),
        Section("BATCHMANAGER:", s.batch, FormatBatchManager, ReadBatchManager),
        Number("EMAILENABLE:", s.email.enabled),
        Number("EMAILRETRY:", s.email.retries),
        Number("EMAILWAIT:", s.email.waitSeconds),
        ShortText("SMTPADDRESS:", s.email.server),
        Number("SMTPPORT:", s.email.port),
        ShortText("SMTPSENDER:", s.email.sender),
        Number("SMTPSSL:", s.email.useSsl),
        Number("USEUSERFILEDIR:", s.userFile.useSharedFolder),
        ShortText("USERFILEDIRECTORY:", s.userFile.sharedFolder),
        Number("USEKRS:", s.userFile.useKrs),
        ShortText("KRSCOMPUTERNAME:", s.userFile.krsComputerName),
        Section("CTSCRIPTSETTINGS:", s.userToolbar, FormatUserToolbar, ReadUserToolbar),
        NumberWithSpares("ZSERVHISTORYSCANS:", s.remote.historyScans),
        Number("ZSERVUPDATETIME:", s.remote.updateSeconds),
        ShortText("BATCHNETORG:", s.batch.originalPath),
        ShortText("BATCHNETNEW:", s.batch.replacementPath),
        Folder("SCRIPTDIR:", folders.scripts),
        Folder("BATCHSESSIONDIR:", folders.batchSessions),
        Folder("BATCHDATABASEDIR:", folders.batchDatabase),
        Bounded<int>("DNRSENSITIVITY:", s.devices.errorSensitivity, 0, DeviceOptions::ErrorCounts.size() - 1),
        Number("ALARMACKLOGEVENT:", s.alarms.commentOnAcknowledge),
        Number("DISABLESCREENSAVER:", s.alarms.disableScreenSaver),
        Choice("SMARTMENU:", s.general.menuStyle, MenuStyle::Zelk),
        Number("TEMPLATEHIDE:", s.projects.hideEmptyTemplate),
        Section(DllSectionKey, s.dllSlots, FormatDllSlots, ReadDllSection),
        WithBareLineFeed(Section(Marked("MESSAGEGROUPS:"), s.messages, FormatMessageGroups, ReadMessageGroups)),
    };
}

ConfigKeys DisplayAndWatchdogKeys(BaseConfigInfo& s)
{
    return {
        Choice(Marked("ALARMSOUNDTYPE:"), s.alarms.sound, AlarmSound::PlayFileUntilAcknowledged),
        ShortText(Marked("ALARMSOUNDFILE:"), s.alarms.soundFile),
        Positive(Marked("HFONTSIZE:"), s.display.valueFontSize),
        Positive(Marked("VFONTSIZE:"), s.display.axisFontSize),
        Number(Marked("PMONFULLSCREEN:"), s.processMonitor.fullScreen),
        Number(Marked("PMONSIZE:"), s.processMonitor.maxDockedSize),
        Choice(Marked("PMONORIENTATION:"), s.processMonitor.side, DockSide::Right),
        Number(Marked("PMONTABBEDVIEW:"), s.processMonitor.tabbed),
        Number(Marked("PMONBKCOLOR:"), s.processMonitor.background),
        Choice(Marked("PMONDMODE:"), s.processMonitor.opening, ProcessMonitorOpening::WithProject),
        Positive(Marked("PMONGX:"), s.processMonitor.gridX),
        Positive(Marked("PMONGY:"), s.processMonitor.gridY),
        Positive(Marked("NVMAXCHARS:"), s.display.numericColumnChars),
        Real(Marked("DISKLOWLIMIT:"), s.projects.diskLowLimit),
        ShortText(Marked("STARTUPDATABASE:"), s.batch.startupDatabase),
        ShortText(Marked("CFG_COMMON_DE_OUTPUT:"), s.messages.deviceErrorOutput),
        Choice(Marked("DISPLAYSORTTYPE:"), s.display.channelSortMode, ChannelSortMode::ByTag),
        Number("FASTDISPLAYON:", s.display.fastDisplay),
        Bounded("FASTDISPLAY:", s.display.fastDisplayAccuracy, 0, DisplaySettings::MaxFastDisplayAccuracy),
        Number(Marked("WATHDOGRESETMODE:"), s.watchdog.relayDeEnergized),
        Number(Marked("WATCHDOGTIMEOUT:"), s.watchdog.hardwareTimeoutSeconds),
        Number(Marked("SWDTIMEOUT:"), s.watchdog.softwareTimeoutSeconds),
        Choice(Marked("BATCHCLICKACTION:"), s.batch.clickAction, BatchClickAction::SelectLayout),
    };
}

ConfigKeys NetworkKeys(BaseConfigInfo& s)
{
    return {
        Number(Marked("ZSERVPORT:"), s.remote.port),
        Number(Marked("ZSERVTIMEOUT:"), s.remote.timeoutSeconds),
        Choice(Marked("STARTUPWINDOWSIZE"), s.start.windowSize, StartupWindowSize::LastPosition),
        Choice(Marked("KRSCONNECTIONMODE"), s.userFile.krsConnectionMode, KrsConnectionMode::Tcp),
        Number(Marked("KRSPORT:"), s.userFile.krsPort),
        Number(Marked("KRSTIMEOUT:"), s.userFile.krsTimeoutSeconds),
        Number(Marked("STARTUPSUSPEND:"), s.start.suspendSilentDevices),
        Number(Marked("HIDELOGIN:"), s.general.hideLogin),
        Bounded(Marked("PMAXALARMENTRIES:"), s.alarms.bufferEntries, 0, INT_MAX),
        Number(Marked("ECSACTIVE:"), s.ecs.active),
        Number(Marked("ECSPORT:"), s.ecs.port),
        Choice(Marked("ECSPROTOCOL:"), s.ecs.protocol, EcsProtocol::Both),
        Choice(Marked("ECSEOLTYPE:"), s.ecs.commandEnd, EcsCommandEnd::FixedLength),
        Number(Marked("ECSEOLCHAR:"), s.ecs.endCharacter),
        Number(Marked("ECSLENGTH:"), s.ecs.commandLength),
        Number(Marked("ECSSCRIPT:"), s.ecs.runScript),
        ShortText(Marked("ECSSCRIPTNAME:"), s.ecs.script),
        ShortText(Marked("BATCHCLICKLAYOUT:"), s.batch.clickLayout),
        Scrambled(Marked("SMTPLOGIN:"), s.email.login),
        Scrambled(Marked("SMTPPASSWORD:"), s.email.password),
        ShortText(Marked("HOSTNAME:"), s.email.ownHostName),
        Number(Marked("WEBACTIVE:"), s.web.active),
        Number(Marked("WEBPORT:"), s.web.port),
        ShortText(Marked("WEBROOTDIR:"), s.web.rootFolder),
        ShortText(Marked("WEBSTARTPAGE:"), s.web.startPage),
        Number(Marked("WEBUPDATE:"), s.web.refresh),
        Real(Marked("WEBUPDATETIME:"), s.web.refreshSeconds),
        Number(Marked("WEBROOTLOGIN:"), s.web.showLogin),
        ShortText(Marked("WEBNATEXT:"), s.web.notAvailableText),
    };
}

ConfigKeys SwitchAndListKeys(BaseConfigInfo& s, ProgramFolders& folders)
{
    using enum CurveInfo;
    constexpr Flags<CurveInfo> AllCurveInfo = {Device, ChannelNumber, Name, Tag, Comment, Value};
    return {
        Number(Marked("GAPFILLING:"), s.gapFilling.afterReconnect),
        Number(Marked("FGFACTIVE:"), s.gapFilling.fromFiles),
        ShortText(Marked("FGFIDIR:"), s.gapFilling.importFolder),
        ShortText(Marked("FGFBDIR:"), s.gapFilling.backupFolder),
        Number(Marked("FGFREMOVE:"), s.gapFilling.deleteAfterImport),
        Choice(Marked("CACM:"), s.display.alarmColorMode, AlarmColorMode::FromAlarmLog),
        ShortText(Marked("LOGGINGPATH:"), folders.logging),
        Section(Marked("GLOBALSCHEDULER:"), s.globalSchedulers, FormatGlobalSchedulers, ReadGlobalSchedulers),
        Section(Marked("ZSERV_SEARCHPATHES:"), s.remote, FormatProjectSearchPaths, ReadProjectSearchPaths),
        Number(Marked("DMM:"), s.general.monthAsText),
        FirstSwitches(s),
        SecondSwitches(s),
        FlagWord(Marked("CURVEINFO:"), s.display.curveInfo, AllCurveInfo.Raw()),
        ShortText(Marked("BARCODE_PF:"), s.barcode.prefixCodes),
        ShortText(Marked("BARCODE_SF:"), s.barcode.suffixCodes),
        ShortText(Marked("BARCODE_SCRIPT:"), s.barcode.script),
        Section(Marked("CWL_SEARCHPATHES:"), s.general.windowLayoutSearchPaths, FormatLayoutSearchPaths,
                ReadLayoutSearchPaths),
        Section(Marked("LOGNUMBERS:"), s.logNumbers, FormatLogNumbers, ReadLogNumbers),
        Section(Marked("CLOUDCONNECTION:"), s, FormatCloudConnections, ReadCloudConnections),
        WrittenIf(false,
                  Section('\x1C' + QByteArray("LOUDCONNECTION:"), s, FormatCloudConnections, ReadCloudConnections)),
        Section(Marked("SQLCONNECTION:"), s, FormatSqlConnections, ReadSqlConnections),
    };
}

/// These are written only when they differ from their defaults, so their absence means the default.
ConfigKeys OptionalKeys(BaseConfigInfo& s)
{
    const auto maintenanceKey = [&s](const char* name, QString MaintenanceSettings::*field) {
        return WrittenIf(s.maintenance.*field != MaintenanceSettings().*field,
                         Scrambled(Marked(name), s.maintenance.*field));
    };
    QString& certificate = s.email.trustedCertificateFile;
    return {
        WrittenIf(!certificate.isEmpty(), LongText(Marked("SMTPCERTIFICATE:"), certificate)),
        maintenanceKey("MAINTENANCENAME:", &MaintenanceSettings::loginName),
        maintenanceKey("MAINTENANCECODE:", &MaintenanceSettings::loginCode),
        maintenanceKey("MAINTENANCEACCESS:", &MaintenanceSettings::accessCode),
        maintenanceKey("MAINTENANCEPREFIX:", &MaintenanceSettings::dayCodePrefix),
        WrittenIf(s.general.explorerPosition != GeneralSettings().explorerPosition,
                  Choice(Marked("EXPLORERPOSITION:"), s.general.explorerPosition, ExplorerPosition::DockedRight)),
    };
}

ConfigKeys AllKeys(BaseConfigInfo& settings, ProgramFolders& folders)
{
    ConfigKeys all;
    for (const ConfigKeys& keys :
         {StartAndFolderKeys(settings, folders), MessagingKeys(settings, folders), DisplayAndWatchdogKeys(settings),
          NetworkKeys(settings), SwitchAndListKeys(settings, folders), OptionalKeys(settings)})
        all.insert(all.end(), keys.begin(), keys.end());
    return all;
}

} // namespace

QByteArray FormatConfigText(BaseConfigInfo settings, ProgramFolders folders)
{
    QByteArray text;
    for (const ConfigKey& key : AllKeys(settings, folders)) {
        if (key.format)
            text += key.name + key.lineEnd + key.format();
    }
    return text;
}

void ReadConfigText(QByteArrayView text, BaseConfigInfo& settings, ProgramFolders& folders)
{
    settings.email.trustedCertificateFile.clear();
    settings.maintenance = {};
    settings.general.explorerPosition = GeneralSettings().explorerPosition;

    const ConfigKeys keys = AllKeys(settings, folders);
    TextCursor cursor(text);
    while (!cursor.AtEnd() && !IsCrcMarker(cursor.Rest())) {
        const auto key =
            std::ranges::find_if(keys, [&](const ConfigKey& each) { return cursor.StartsWith(each.name); });
        cursor.SkipLine();
        if (key != keys.end() && !cursor.AtEnd())
            key->read(cursor);
    }
}
