#include "engine/settings/startup/program_paths.h"

#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/system/program_folders.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"

QString GetProgramPath(ProgramPath path)
{
    const ProgramFolders folders = GetProgramFolders();
    const auto inWork = [&](const char* name) { return JoinPath(folders.work, name); };
    const auto in = [](ProgramPath folder, const char* name) { return JoinPath(GetProgramPath(folder), name); };

    using enum ProgramPath;
    switch (path) {
    case AutostartList:
        return inWork("#autostart.inf");
    case BatchAutostartList:
        return inWork("#bm_autostart.inf");
    case ReplacedFiles:
        return inWork("#replaced.inf");
    case KeptBacklogs:
        return inWork("#backlogs.inf");
    case KeptMails:
        return inWork("#mails.inf");
    case KeptSms:
        return inWork("#sms.inf");
    case LastSettings:
        return inWork("#lastsettings.inf");
    case DeviceConfiguration:
        return inWork("program.cfg");
    case GlobalConfiguration:
        return inWork("program2.cfg");
    case StandardGraphLayout:
        return inWork("grstdlay.spl");
    case DeviceMessages:
        return inWork("#devmsg.bin");
    case ConnectionSettings:
        return inWork("connect.cfg");
    case DeviceDataFolder:
        return inWork("DeviceDataDir");
    case BackupsFolder:
        return inWork("Backups");
    case ProfilesFolder:
        return inWork("Profiles");
    case InfraredFolder:
        return inWork("IR");
    case LogFilesFolder:
        return inWork("LogFiles");
    case AlarmActionLogFolder:
        return in(LogFilesFolder, "AlarmActions");
    case GlobalAlarmsFolder:
        return in(LogFilesFolder, "GlobalAlarms");
    case LanguageLibrary:
        return JoinPath(folders.program, "language.dll");
    case InfraredDemoFolder:
        return JoinPath(folders.program, "IRDemo");
    case TemporaryFolder: {
        const QString chosen = Startup()->temporaryFolder;
        return chosen.isEmpty() ? GetTempDirectory() : chosen;
    }
    case ScratchFile1:
        return in(TemporaryFolder, "ZELKFILE.TMP");
    case ScratchFile2:
        return in(TemporaryFolder, "ZELKFILE2.TMP");
    case ExportDefaults:
        return JoinPath(folders.exports, "#export.inf");
    case ResourceCosts:
        return JoinPath(Settings()->folders.costs, "rescosts.cfg");
    }
    return {};
}
