#pragma once

#include <cstdint>

// The flag words of a project. All live in `CProject::run` and are atomic: any thread sets and clears single bits.

/// Where the project stands in a measurement (`run.state`).
enum class RunState : std::uint32_t {
    Measuring = 0x1, ///< in the engine's list of running projects
    ScanArmed = 0x2, ///< the next scan may be scheduled
    StopRequested = 0x8,
    StoppedExternally = 0x10, ///< by the external stop input
    ScanInProgress = 0x40,
    Paused = 0x80,
    WaitingForStartTime = 0x100,
    Polling = 0x400,             ///< the devices are polled: recording has begun and is not paused
    ExternalStartPassed = 0x800, ///< no longer waits for the external start
    ReferenceComplete = 0x1000,  ///< the reference run took its last scan and is to be evaluated
    Locked = 0x2000,             ///< the measurement thread leaves the project alone
    LockSuspendedThread = 0x4000,
};

/// The kind of the current run (`run.kind`). A reference run raises no alarm output at all, a test run only those
/// of `run.testActions`.
enum class RunKind : std::uint32_t {
    Reference = 0x1, ///< a zero measurement
    Test = 0x2,
    AutoFileActive = 0x80, ///< this run records into a series of automatic files
};

/// What a test run really does (`run.testActions`).
enum class TestAction : std::uint32_t {
    AlarmMessages = 0x1, ///< entries in the list of current alarms
    AlarmLogging = 0x2,
    DigitalOutputs = 0x4,
    Sms = 0x8,
    Email = 0x10,
    Scripts = 0x20,
    AnalogOutputs = 0x40,
};

/// The condition of the project and its files (`run.condition`). Reading the project file clears the word.
enum class ProjectState : std::uint32_t {
    NoRecordedData = 0x1,
    DeviceMissing = 0x4,            ///< a channel names a device that is not configured
    NamedRecorderInputs = 0x80,     ///< a recorder channel's input name does not begin with a digit
    LocalCopy = 0x100,              ///< the configuration is kept in a local ".LOC" file
    ConfigurationOpen = 0x200,      ///< a configuration window edits the project
    WritingBlock = 0x400,           ///< a data block is being written
    NeverSaved = 0x800,             ///< a new project: cannot be started
    AutoFileMissing = 0x4000,       ///< the selected automatic file is gone
    DataFileCorrupt = 0x8000,       ///< a corrupt data file was met
    MeasurementEnded = 0x10000,     ///< the end of the measurement has been handled; a remote view is not watched
    RecordingStopped = 0x20000,     ///< stopped, though perhaps still in the running list
    ScreenEditorOpen = 0x80000,     ///< the process-screen editor works on the project
    SetsDeviceAlarms = 0x100000,    ///< some alarm level has `ALARM_FLAG_SET_DEVICE`
    MathNotReady = 0x200000,        ///< the math preparation runs or has failed
    FillingRestartGap = 0x400000,   ///< scans without device data are written for the time before a restart
    BatchFileBusy = 0x800000,       ///< being unpacked from its batch file, or its temporary files are gone
    IndexFileMissing = 0x1000000,   ///< a data file has no index file
    ConfigurationTaken = 0x80000000 ///< a configuration was taken over since the last scan
};

/// Work left for the main tick, mostly for windows, and requests to the recording (`run.jobs`).
enum class ProjectJob : std::uint32_t {
    DataChanged = 0x1,               ///< live views: `ProjectViewHint::DataChanged`
    NewValues = 0x2,                 ///< live views: `NewValues`; thermal zones and status window are refreshed
    NewDataFile = 0x4,               ///< live views: `NewDataFile`
    RefreshTitles = 0x8,             ///< live views: `TitleChanged`; main and configuration window titles
    MeasurementEnded = 0x10,         ///< the work at the end of a measurement
    AlarmBandsChanged = 0x20,        ///< live views: `AlarmBandsChanged`
    SaveProjectFile = 0x80,          ///< write the project file
    RestartOnline = 0x100,           ///< live views: `RestartOnline`
    MeansAndIntegrals = 0x200,       ///< a state: the formulas use both SM and IN
    AlarmListChanged = 0x1000,       ///< the online alarm list is to be rebuilt
    ReloadDAF = 0x4000,              ///< load the next part of the dynamic alarm file
    ChangeAutoFile = 0x80000,        ///< begin the next automatic file
    FilesChanged = 0x100000,         ///< remote clients are to learn of a new data file
    HistoryCleared = 0x200000,       ///< remote clients are to learn that the scan history was emptied
    DiscardScan = 0x400000,          ///< the scan just completed is thrown away
    EventLogChanged = 0x1000000,     ///< all views: `EventLogChanged`
    CloseProject = 0x2000000,        ///< close the project
    SendLimitsToDevices = 0x4000000, ///< a variable alarm limit or delay changed
    SaveNow = 0x8000000,             ///< hand the buffered scans to the save manager at once
    MeasurementStarted = 0x10000000, ///< live views: `MeasurementStarted`
    SettingsChanged = 0x20000000,    ///< all views: `SettingsChanged`
    RightsChanged = 0x40000000,      ///< all views: `RightsChanged`
};

/// The second job word: files and the network services (`run.serviceJobs`).
enum class ServiceJob : std::uint32_t {
    RecordingStopped = 0x1,    ///< live views: `ProjectViewHint::RecordingStopped`
    RestartOnlineBuffer = 0x2, ///< the next scan goes to the start of the block buffer
    UpdateDataFileInfo = 0x4,
    SaveAndAnnounce = 0x8,      ///< write the project file and tell the remote clients
    RecordedDataChanged = 0x10, ///< all views: `RecordedDataChanged`
    ReadChannelEvents = 0x20,
    StartCloudUpload = 0x40,
    CloudValuesDue = 0x80,
    StartSqlLogging = 0x100,
    SqlRowDue = 0x200,
    SaveAutoFileList = 0x400,
    KeepSurveillanceOff = 0x800, ///< a state: the remote surveillance is not to be restarted
    CompareSqlColumns = 0x1000,  ///< with those of other projects, once for each start
};

/// The third job word: requests to and from the scan scheduler (`run.requests`).
enum class ScanRequest : std::uint32_t {
    MarkSectionStart = 0x2, ///< the next record is the first of a measurement
    MarkPauseEnd = 0x4,     ///< the next record is the first after a pause
    Stop = 0x8,             ///< from a script, an alarm, a remote client or the stop input
    ExternalStart = 0x10,   ///< the start input has come: the main tick begins the recording
    StartedExternally = 0x20,
    DoNotRearm = 0x40,
    ScanNow = 0x80,           ///< also set when the trigger device has new data
    SkipChannelCheck = 0x200, ///< the next start does not check the devices' channels again
};
