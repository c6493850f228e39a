#pragma once

#include <QString>

/// The files and folders whose place follows from the program's folders and cannot be set by itself.
enum class ProgramPath {
    // In the working folder.
    AutostartList,
    BatchAutostartList,
    ReplacedFiles,
    KeptBacklogs,
    KeptMails,
    KeptSms,
    LastSettings,
    DeviceConfiguration,
    GlobalConfiguration,
    StandardGraphLayout,
    DeviceMessages,
    ConnectionSettings,
    DeviceDataFolder,
    BackupsFolder,
    ProfilesFolder,
    InfraredFolder,
    LogFilesFolder,
    AlarmActionLogFolder,
    GlobalAlarmsFolder,

    // In the program folder.
    LanguageLibrary,
    InfraredDemoFolder,

    TemporaryFolder,
    ScratchFile1,
    ScratchFile2,

    ExportDefaults,
    ResourceCosts,
};

/// By the current folders. Any thread.
QString GetProgramPath(ProgramPath path);
