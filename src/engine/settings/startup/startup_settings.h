#pragma once

#include "common/flags.h"

#include <QString>
#include <QStringList>

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// What the command line and the start-up key file (#zelk.ini) settle for the whole run.

/// Optional behaviours of the program.
enum class ProgramOption : std::uint32_t {
    NoUserEventsInAlarmWindow = 0x1,
    UnawaitedSerialWrites = 0x2,
    SingleInstanceForClients = 0x4,
    KeepGapProjects = 0x10,
    LocalPrintersOnly = 0x20,
    NoSearchInSubfolders = 0x40, ///< of the search paths to original projects
};

/// Optional behaviours of some drivers.
enum class DeviceMode : std::uint32_t {
    OverrideSlotInterlocks = 0x1,
    ModbusTransactionIdZero = 0x2,
    OpcRequestDoubles = 0x4,
    ExternalReferenceJunction = 0x8,
    Opus300ExtraButton = 0x10,
    AdvantechReplyEndsAtZ = 0x40,
    ModbusFifoMode = 0x80,
    ModbusNoReplyHeaderCheck = 0x200,
    ModbusAlwaysWriteOutputs = 0x400,
    RecorderConfigurationFromFile = 0x400, ///< the same bit, for another driver
};

enum class FileDialogStyle : int {
    Own = 0, ///< as is every value without a name
    Classic = 1,
    Modern = 3,
};

enum class ScriptLanguage : int {
    VBScript = 0,
    JScript = 1,
};

struct StartupSettings {
    static constexpr int MinBatchImportSeconds = 60;

    QString keyFile;
    QString commandLineDocument; ///< a project to open after start-up
    QString documentFolder;
    QString temporaryFolder; ///< for scratch files; use ProgramPath::TemporaryFolder
    QString customLibrary;
    QString loggingFolder;
    QString batchPath; ///< a second folder in which batch files are looked for

    int startDelaySeconds = 0;
    int autostartDelaySeconds = 0;     ///< waited as well when an autostart is pending
    int autostartQuestionSeconds = 30; ///< until the question before an autostart answers itself; 0 asks nothing
    std::vector<int> autostartRetryDelays = {5, 5, 5};
    bool resumeDevicesAtAutostart = true;
    bool reopenLastProject = false;
    bool smartRepair = false; ///< an autostart repairs inconsistent data files without asking

    Flags<ProgramOption> options;
    Flags<DeviceMode> deviceMode;
    bool masterControl = false; ///< files are read although their CRC does not match
    bool opcSynchronous = false;
    QString opcUaKeyPassPhrase;     ///< of the private key with which OPC UA devices log in
    QStringList scanConnectDevices; ///< names of devices that are opened for each request only
    bool alarmsOfFilledGaps = false;
    int batchImportSeconds = MinBatchImportSeconds;

    FileDialogStyle fileDialogStyle = FileDialogStyle::Modern;
    ScriptLanguage scriptLanguage = ScriptLanguage::VBScript;
    bool crashPicture = false; ///< a crash shows a picture for a while instead of waiting for the user
    bool newFonts = true;
    double printSkipSeconds = 0; ///< automatic alarm lists leave out active alarms older than this; 0 for no limit
    int graphJoinFactor = 10;    ///< a trend joins no points that are more scan intervals apart
    QStringList exportHeaderLines;
    QString cloudPassword = QStringLiteral("513291"); ///< of the login at cloud data services

    QString recorderPassword = QStringLiteral("0"); ///< where the user leaves that of a DX recorder empty

    /// The dotted address on which the remote server listens; "0.0.0.0" for every interface.
    QString listenAddress = QStringLiteral("127.0.0.1");
    /// The same for the servers that the user switches on, which take every interface unless the key names one.
    QString publicListenAddress = QStringLiteral("0.0.0.0");

    bool startedForAutomation = false;
    bool screenSaverRequested = false; ///< the application is to start the screen saver at once
};

/// An immutable snapshot. Any thread.
std::shared_ptr<const StartupSettings> Startup();
void ChangeStartupSettings(const std::function<void(StartupSettings&)>& change);

bool IsMasterControlOn();

struct StartupRequest {
    QStringList arguments = {}; ///< without the program's own name
    QString programFolder = {}; ///< empty for the folder of the executable
    bool chooseKeyFile = false; ///< offer the key files of the program folder; the user holds Caps Lock
};

/// Reads the command line and the key file, and creates the program's folders. Besides the start-up settings it sets
/// the program folders, the folder defaults of the settings, the service and program modes, the trace level and the
/// port switches. What cannot be read keeps its default. False when the drive of the working folder is not there, and
/// nobody waits for it any longer. Once, on the GUI thread, before anything else.
bool LoadStartupSettings(const StartupRequest& request);
