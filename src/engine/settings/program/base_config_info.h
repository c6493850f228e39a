#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"
#include "engine/hooks/remote_messages.h"
#include "engine/settings/program/menu_style.h"
#include "engine/settings/program/settings_lists.h"

#include <QString>
#include <QStringList>

#include <array>
#include <cstdint>
#include <vector>

// The program-wide settings, with their defaults. config_keys.cpp tells the key of each in the file. The folders that
// have a path macro, the logging and local configuration folders and the path replacements are in ProgramFolders.

enum class OperationMode : int {
    DataAcquisitionServer = 0,
    Client = 1, ///< evaluates, exports and prints saved data; so does every other value
};

enum class ExplorerPosition : int {
    Off = 0,
    DockedLeft = 1,
    DockedRight = 2,
};

struct GeneralSettings {
    OperationMode operationMode = OperationMode::DataAcquisitionServer;
    MenuStyle menuStyle = MenuStyle::Zelk;
    bool monthAsText = false;
    bool hideLogin = true; ///< the login window hides by itself
    bool allowShutdownWhileMeasuring = false;
    bool rememberWindowLayouts = false;
    QStringList windowLayoutSearchPaths; ///< on servers
    ExplorerPosition explorerPosition = ExplorerPosition::DockedLeft;
};

enum class StartupWindowSize : int {
    Standard = 0,
    PrimaryMonitor = 1,
    AllMonitors = 2,
    LastPosition = 3,
};

/// What the program does when it starts.
struct StartActions {
    bool autostart = true;
    bool loadProjectList = false;
    bool startProjectList = false;
    QString projectListFile;
    bool openLayout = false;
    QString layoutName;
    bool runScript = false;
    QString scriptFile;
    StartupWindowSize windowSize = StartupWindowSize::PrimaryMonitor;
    bool suspendSilentDevices = false;
};

struct FolderSettings {
    QString templates;
    QString dxSetupProgram;
    QString darwinSetupProgram;
    bool useAlternativeSaving = false;
    QString alternativeSaving;
    QString batchExternalStorage;
    QString costs = QStringLiteral("($WORKDIR)");
};

enum class ChannelSortMode : int {
    ByNumber = 0,
    ByTag = 1,
};

struct ProjectDefaults {
    int onlineHistoryScans = 20000;
    int writeErrorBufferScans = 20;
    float diskLowLimit = 0; ///< bytes; 0 for no warning
    int staticColumns = 0;  ///< of the configuration grid
    bool hideEmptyTemplate = false;
    bool hideTemplateInExplorer = false;
    bool manualChannelNames = false;
    bool markActiveLine = true;
    bool showSaveMode = false;
    bool alwaysWriteToLocalPath = false;
};

struct DeviceOptions {
    static constexpr std::array ErrorCounts = {1, 2, 3, 5, 10, 15, 20, 50, 100};

    bool autoSetTime = true;
    bool allowSuspensionAtStart = false;
    bool noPing = false;
    int errorSensitivity = 0; ///< an index into ErrorCounts
    int allDevices = 1;       ///< only carried through the file

    /// How many transmission errors in a row make a device error.
    int ErrorsBeforeMessage() const;
};

struct GapFillingSettings {
    bool afterReconnect = true;
    bool afterRestartWithoutData = false;
    bool dailyDataCheck = false;
    bool checkAlarms = false;

    bool fromFiles = false;
    QString importFolder;
    QString backupFolder;
    bool deleteAfterImport = false; ///< instead of moving the files to the backup folder
};

enum class YAxisDescription : int {
    Comment = 0,
    Tag = 1,
};

/// What a trend tells about the curve under the mouse.
enum class CurveInfo : std::uint32_t {
    Device = 0x1,
    ChannelNumber = 0x2,
    Name = 0x4,
    Tag = 0x8,
    Comment = 0x10,
    Value = 0x20,
};

enum class AlarmColorMode : int {
    LimitPerLevel = 0,
    FromAlarmLog = 1,
};

struct DisplaySettings {
    static constexpr int MaxFastDisplayAccuracy = 9;

    int backgroundPercent = 0; ///< grey levels: see GreyFromPercent
    int axisPercent = 70;
    int gridPercent = 30;
    Color cursorColor1 = Rgb(192, 192, 255);
    Color cursorColor2 = Rgb(255, 192, 192);
    YAxisDescription yAxisDescription = YAxisDescription::Comment;
    int lineWidth = 1;
    int valueFontSize = 15; ///< of the y values and the time
    int axisFontSize = 15;  ///< of the y-axis description
    bool fastDisplay = false;
    int fastDisplayAccuracy = 5;
    bool showEventTexts = false;
    bool showAlarmRanges = false;
    bool showValueAtMarkers = false;
    Flags<CurveInfo> curveInfo = {CurveInfo::Tag, CurveInfo::Value};
    AlarmColorMode alarmColorMode = AlarmColorMode::LimitPerLevel;
    int numericColumnChars = 10;
    ChannelSortMode channelSortMode = ChannelSortMode::ByNumber;
};

constexpr Color GreyFromPercent(int percent)
{
    const int level = percent * 255 / 100;
    return Rgb(level, level, level);
}

enum class AlarmLogging : std::uint32_t {
    ProjectFile = 0x1,
    GlobalFile = 0x2,
};

enum class AlarmSound : int {
    None = 0,
    Beep = 1,
    PlayFile = 2,
    PlayFileUntilAcknowledged = 3,
};

struct AlarmOptions {
    bool openWindow = false;
    Flags<AlarmLogging> logging = AlarmLogging::ProjectFile;
    int bufferEntries = 200; ///< of each project's current alarms
    bool backupConditions = false;
    bool commentOnAcknowledge = false;
    bool askBeforeStopIfUnacknowledged = true;
    bool disableScreenSaver = false;
    AlarmSound sound = AlarmSound::Beep;
    QString soundFile;
};

struct MessageSettings {
    bool openWindow = false;
    int maxMessages = 1000;
    int outputPulseSeconds = 2;
    QString deviceErrorOutput;
    std::array<MessageGroupInfo, MessageGroupCount> groups; ///< by MessageGroup
};

enum class SmsConnectionType : int {
    ServiceCentre = 0,
    GsmModem = 1,
};

enum class SmsProtocol : int {
    Ucp = 0,
    Tap = 1,
};

struct SmsSettings {
    bool active = false;
    SmsConnectionType connectionType = SmsConnectionType::GsmModem;
    QString serviceCentre;
    QString modem;
    int retries = 5;
    int waitSeconds = 20;
    SmsProtocol protocol = SmsProtocol::Ucp;
    QString networkAddress = QStringLiteral("0.0.0.0");
    int portType = 0; ///< numbered like the interface types of devices
    int port = 1;
};

struct EmailSettings {
    bool enabled = false;
    int retries = 5;
    int waitSeconds = 20;
    QString server;
    int port = 25;
    QString sender;
    bool useSsl = false;
    QString trustedCertificateFile; ///< PEM file of a server's self-signed certificate
    QString login;
    QString password;
    QString ownHostName;
};

enum class BatchClickAction : int {
    LoadBatch = 0,
    OpenSavedLayout = 1,
    OpenCommonLayout = 2,
    SelectLayout = 3,
};

struct BatchSettings {
    bool managerMenu = false;
    bool loadSessionAtStart = false;
    bool startSession = false;
    QString sessionFile;
    bool loadSessionDatabase = true;
    bool loadDatabaseAtStart = false;
    QString startupDatabase;
    bool closeWithLastWindow = false;
    QString originalPath; ///< of the batch files in a database
    QString replacementPath;
    BatchClickAction clickAction = BatchClickAction::OpenSavedLayout;
    QString clickLayout;
};

enum class AuditTrailFlag : std::uint32_t {
    CommentAfterDeviceSetup = 0x1,
    SignOnlyOneLevel = 0x2,
    ImportOnlySameSerialNumber = 0x4,
    OnlyEncipheredScripts = 0x8,
    SignSeveralBatches = 0x10,
    CommentAfterProjectChange = 0x20,
    CommentToSignBatch = 0x40,
    ModernFileRequester = 0x80,
};

enum class KrsConnectionMode : int {
    ComClass = 0,
    Tcp = 1,
};

/// Where the user file is kept.
struct UserFileSettings {
    bool useSharedFolder = false;
    QString sharedFolder;
    bool useKrs = false; ///< the central server administers the users
    QString krsComputerName;
    KrsConnectionMode krsConnectionMode = KrsConnectionMode::Tcp;
    int krsPort = 52090;
    int krsTimeoutSeconds = 5;
};

/// An empty name, code or access code switches that way in off.
struct MaintenanceSettings {
    QString loginName = QStringLiteral("KELP");
    QString loginCode = QStringLiteral("513291");
    QString accessCode = QStringLiteral("Tulip");
    QString dayCodePrefix; ///< empty until the login has made one for this installation
};

struct RemoteSettings {
    static constexpr int SearchPathCount = 3;

    std::array<ZServConnection, RemoteServerCount> connections;
    int port = 51090;
    int timeoutSeconds = 5;
    int historyScans = 100;
    int updateSeconds = 0;                            ///< 0: the project's sample rate
    std::array<QString, SearchPathCount> searchPaths; ///< to original projects; each a list separated by ';'
};

enum class DockSide : int {
    Top = 0,
    Bottom = 1,
    Left = 2,
    Right = 3,
};

enum class ProcessMonitorOpening : int {
    WithMeasurement = 0,
    WithProject = 1,
};

struct ProcessMonitorSettings {
    bool fullScreen = false;
    int maxDockedSize = 250;
    DockSide side = DockSide::Bottom;
    bool tabbed = true;
    Color background = Rgb(0xF0, 0xF0, 0xF0);
    ProcessMonitorOpening opening = ProcessMonitorOpening::WithMeasurement;
    int gridX = 10;
    int gridY = 10;
};

struct WatchdogSettings {
    bool relayDeEnergized = false;
    int hardwareTimeoutSeconds = 120;
    int softwareTimeoutSeconds = 0;
};

enum class EcsProtocol : int {
    Modbus = 0,
    Ascii = 1,
    Both = 2,
};

enum class EcsCommandEnd : int {
    None = 0,
    Character = 1,
    FixedLength = 2,
};

/// The external control server.
struct EcsSettings {
    bool active = false;
    int port = 502;
    EcsProtocol protocol = EcsProtocol::Modbus;
    EcsCommandEnd commandEnd = EcsCommandEnd::None;
    int endCharacter = 0;
    int commandLength = 0;
    bool runScript = false;
    QString script;
};

struct WebSettings {
    bool active = false;
    int port = 80;
    QString rootFolder;
    QString startPage = QStringLiteral("index.asp");
    bool refresh = true;
    float refreshSeconds = 5;
    bool showLogin = false;
    QString notAvailableText = QStringLiteral("N/A");
    bool channelAccessByGroup = false;
};

/// The codes are decimal character codes separated by commas; the input is off unless both lists have one.
struct BarcodeSettings {
    QString prefixCodes;
    QString suffixCodes;
    QString script;
};

struct UserToolbarSettings {
    static constexpr int ButtonCount = 10;

    std::array<QString, ButtonCount> scripts;
    std::array<QString, ButtonCount> images;
};

struct BaseConfigInfo {
    static constexpr int CurrentVersion = 8;
    static constexpr int LoggingConnectionCount = 3;

    int version = 0;
    GeneralSettings general;
    StartActions start;
    FolderSettings folders;
    ProjectDefaults projects;
    DeviceOptions devices;
    GapFillingSettings gapFilling;
    DisplaySettings display;
    AlarmOptions alarms;
    MessageSettings messages;
    SmsSettings sms;
    EmailSettings email;
    BatchSettings batch;
    Flags<AuditTrailFlag> auditTrailFlags = AuditTrailFlag::ModernFileRequester;
    UserFileSettings userFile;
    MaintenanceSettings maintenance;
    RemoteSettings remote;
    ProcessMonitorSettings processMonitor;
    WatchdogSettings watchdog;
    EcsSettings ecs;
    WebSettings web;
    BarcodeSettings barcode;
    UserToolbarSettings userToolbar;
    CustomDllSlots dllSlots;
    std::vector<GSInfo> globalSchedulers;
    std::array<CloudInfo, LoggingConnectionCount> cloudConnections;
    std::array<SQLInfo, LoggingConnectionCount> sqlConnections;

    bool systemLogging = false;
    std::vector<int> logNumbers; ///< the trace categories; empty for the general traces

    /// Not stored: a setting has changed that the service on this computer must know too.
    bool changedMark = false;
};
