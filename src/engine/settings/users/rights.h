#pragma once

#include <QString>

#include <cstdint>
#include <vector>

/// What a user can be granted. The numbers stand in the user file, which may also hold numbers without a name.
enum class Right : std::uint32_t {
    Any = 0, ///< in a check: the user holds at least one right

    // Batch manager
    NewSession = 100,
    LoadSession = 101,
    ConfigureSession = 102,
    RunSession = 103,
    QuitSession = 190,
    LoadBatchDatabase = 110,
    CloseBatchDatabase = 115,
    LoadBatchFile = 135,
    BatchFileInfoWindow = 113,
    ModifyBatchInfo = 114,
    FindBatch = 111,
    RemoveBatch = 112, ///< checked, but not in the catalogue
    AddRemoveBatchDirectory = 116,
    LinkBatchToDirectory = 117,
    ExternalStorage = 118,
    ChangeBatchDirectory = 119,
    MoveBatchFile = 120,
    ExtractBatches = 121,
    ImportBatchFile = 122,
    SignatureLevel1 = 804,
    SignatureLevel2 = 805,
    SignatureLevel3 = 806,
    SetupBatch = 130,
    StartBatch = 131,
    StopBatch = 132,
    SendBatchMessage = 134,

    // Project
    NewProject = 200,
    OpenProject = 201,
    OpenFromServer = 202,
    SelectAutoFileRecord = 203,
    CloseProject = 204,
    BaseSettings = 205,
    ViewSettings = 206,
    AddOwners = 208,
    CopyProjectWithoutData = 210,
    CopyProjectWithData = 211,
    CombineProjects = 212,
    CombineAutoFiles = 213,
    CombineWithOriginal = 214,
    RemoveProject = 215,
    DeleteProjectData = 216,
    RemoveLogFiles = 217,
    RemoveAutoFiles = 218,
    CheckDataIntegrity = 219,
    GapFilling = 220,
    SaveTemplate = 232,
    EditProjectList = 233,
    DynamicAlarmFileSettings = 230,
    PrinterSetup = 231,
    ProcessScreenEditor = 234,
    AutoFileToBatchFile = 235,
    SuccessorProject = 236,
    ImportFile = 240,
    MemoryDownload = 242,
    ExportPrint = 250,
    LoadWindowLayout = 260,
    SaveWindowLayout = 261,
    SmartQuit = 270,
    QuitServer = 271,
    QuitClient = 272,

    // Display
    NumericDisplay = 300,
    GraphicDisplay = 301,
    ProfileDisplay = 305,
    ResourceMonitor = 308,
    ImageWindow = 306,
    LogFiles = 302,
    AuditTrail = 307,
    Comparison = 303,

    // Data acquisition
    DaqManager = 400,
    MessageWindow = 401,
    OpenAlarmWindow = 402,
    AcknowledgeAlarm = 451,
    RemoveAlarms = 452,
    FirstAlarmGroup = 1000,
    SetAlarmOnOff = 413,
    SetAlarmType = 416,
    SetAlarmValue = 414,
    SetAlarmDelay = 415,
    LogEvent = 403,
    ReferenceMeasurement = 409,
    KeyboardValues = 410,
    ManualSaving = 411,
    TestMeasurement = 404,
    StartMeasurement = 405,
    PauseMeasurement = 408,
    StopMeasurement = 406,
    OnlineWindows = 407,

    // Mathematic
    Statistic = 500,
    UserFunctions = 501,
    Polynomials = 502,
    NewMathFiles = 503,
    ResourceAnalysis = 506,
    ResourceAnalysisReport = 507,
    ResourceAnalysisConfiguration = 508,
    RunTimeMeasurement = 504,
    EditTimeMeasurement = 505,

    // Configuration
    PasswordSettings = 600,
    GeneralSettings = 601,
    GraphicSettings = 602,
    ProjectSettings = 610,
    AdminSettings = 615,
    UserSettings = 603,
    DirectorySettings = 604,
    MessageSettings = 609,
    NetworkSettings = 605,
    ZServSettings = 606,
    SmsEmailSettings = 607,
    BatchSettings = 608,
    DllSettings = 611,
    EresSettings = 612,
    ProcessMonitorSettings = 613,
    WebServerSettings = 614,
    CloudSettings = 616,
    SqlSettings = 617,
    Interfaces = 620,
    HandleDevices = 630,
    ReceiveSetup = 631,
    SendSetup = 632,
    EditSetup = 633,
    LockSetup = 636,
    TestDevice = 634,
    SendCommands = 635,
    PlcEditor = 637,

    // Extras
    PrintLayout = 700,
    RemoteConnect = 701,
    RemoteConfiguration = 702,
    Script = 703,
    ServiceManager = 704,

    // Window
    CascadeWindows = 902,
    TileWindows = 903,
    CloseAllWindows = 904,
    LockFrameWindow = 900,
    HideProcessWindow = 901,
    ShowWorkingDirectory = 905,

    // Special access
    RemoveMessageFile = 800,
    RemoveGlobalAlarmFile = 801,
    RemoveAlarmActionFile = 802,
    UserToolbarAdministration = 803,
    WebServer = 807,
    FirstAccessGroup = 820,

    // Remote control (Client->Server)
    RemoteBatchSession = 136,
    RemoteNewProject = 280,
    RemoteOpenProject = 281,
    RemoteCloseProject = 282,
    RemoteProjectConfiguration = 283,
    RemoteStartStop = 412,
};

inline constexpr int AlarmGroupRightCount = 26;
inline constexpr int AccessGroupRightCount = 5;

/// The right to see the alarms of a group: 0 is "A", 25 is "Z".
constexpr Right AlarmGroupRight(int group)
{
    return static_cast<Right>(static_cast<int>(Right::FirstAlarmGroup) + group);
}

/// The right to use the process-screen items of an access group, counted from 0.
constexpr Right AccessGroupRight(int group)
{
    return static_cast<Right>(static_cast<int>(Right::FirstAccessGroup) + group);
}

struct UserRightsNameInfo {
    Right rightId = Right::Any;
    QString name;
    QString path; ///< the folders above the right, joined by backslashes
};

/// The catalogue of rights, in the order of the rights tree. Any thread.
const std::vector<UserRightsNameInfo>& UserRightsNames();

/// Null for a number that the catalogue lacks.
const UserRightsNameInfo* FindRightName(Right right);
