#include "app/core/preparation.h"

#include "app/core/texts.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/log/step_trace.h"
#include "common/prompts.h"
#include "common/strings/language.h"
#include "common/system/file_version_info.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "common/system/system_info.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/config/device_gap_file.h"
#include "engine/hooks/krs_client.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/relocation.h"
#include "engine/project/model/channels/default_colors.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/startup/log_folders.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "features/settings_sheet/ui/texts.h"
#include "platform/process.h"
#include "toolkit/menus/main_menu.h"

#include <QDateTime>
#include <QFileInfo>

namespace {

/// The language chosen at installation counts only for the first start after it.
std::optional<ProgramLanguage> ReadSetupInfo()
{
    constexpr int InstallerGerman = 7;
    constexpr int InstallerEnglish = 9;
    const QString folder = GetProgramFolders().program;
    const QString marker = JoinPath(folder, "setupread.inf");
    const std::optional<QByteArray> content =
        FileExists(marker) ? std::nullopt : ReadWholeFile(JoinPath(folder, "setup.inf"));
    if (!content)
        return std::nullopt;
    OpenFileShared(marker, OpenMode::Write);
    const int language = content->startsWith("ZELK SetupInfo:")
                             ? content->split('\n').value(1).split(',').value(2).trimmed().toInt()
                             : 0;
    if (language != InstallerGerman && language != InstallerEnglish)
        return std::nullopt;
    return language == InstallerGerman ? ProgramLanguage::German : ProgramLanguage::English;
}

void BackUpAutostartLists()
{
    const QString extension = ExpandTimePlaceholders(GetLocalTimeSeconds(), ".inf$Y$M$D$H$I$S");
    for (const ProgramPath list : {ProgramPath::AutostartList, ProgramPath::BatchAutostartList}) {
        const QString path = GetProgramPath(list);
        if (FileExists(path))
            CopyFileRange(path,
                          JoinPath(GetProgramPath(ProgramPath::BackupsFolder), GetFileBaseName(path) + extension));
    }
}

void OpenLogs(const QStringList& arguments)
{
    if (IsServiceMode())
        SetTracePrefix(" S#");
    SetupSystemLogFolder();
    SetTraceMirror(true);
    DeleteOldTraceFiles();
    WriteTraceText("\n\n++++++++++ ZELK Start ++++++++++++++++++++++++++++++++++++++++++++\n");
    WriteTraceText(arguments.join(u' '));
    TraceStep("Startup");
}

void RemoveLeftoverProjects()
{
    for (const char* pattern : {"*.pro", "*.bak", "*.pwm"}) {
        for (const QString& file : FindLeftoverFiles(pattern))
            RemoveProjectFile(file, true);
    }
    QStringList backups;
    GetSpecificFiles(backups, GetProgramFolders().program, "cm-backup*.*");
    for (const QString& file : backups)
        RemoveFile(file);
}

void ConnectCentralServer()
{
    const UserFileSettings userFile = Settings()->userFile;
    if (!userFile.useKrs)
        return;
    const bool startsAlongside = userFile.krsComputerName.compare(platform::ComputerName(), Qt::CaseInsensitive) == 0 &&
                                 (Startup()->startDelaySeconds != 0 || Startup()->autostartDelaySeconds != 0);
    const bool connected = [startsAlongside] {
        const WaitCursor cursor;
        const MessageWindow window(text::ZelkMessage, text::ConnectingToCentralServer);
        KRSClient& client = Connected<KRSClient>();
        return startsAlongside ? client.ConnectWithRetries() : client.Connect();
    }();
    if (!connected && !TheDAManager().IsResuming())
        ServiceMessageFormat(text::KrsConnectionFailed, userFile.krsComputerName);
}

void RecordStart()
{
    TheAuditTrail().SetActive(IsUserAdministrationActive());
    TheAuditTrail().LogAction(AuditAction::ProgramStarted, platform::ComputerName(),
                              {.text = IsServiceMode() ? LoadResourceText(text::Service) : QString()});
    WriteTraceText(Format("%s %dbit", GetSystemVersionName(), QSysInfo::WordSize));
    WriteTraceText(FileVersionInfo::OfProgram().ToText());
    WriteTraceText(Format("**** ZELK Build date %s\n",
                          QFileInfo(platform::ExecutablePath()).lastModified().toString("MMM d yyyy")));
}

void SetDefaultSetupPrograms()
{
    const QString folder = JoinPath(GetProgramFolders().program, "Setup programs");
    ChangeSettings([&](BaseConfigInfo& settings) {
        if (settings.folders.dxSetupProgram.isEmpty())
            settings.folders.dxSetupProgram = JoinPath(folder, "DX");
        if (settings.folders.darwinSetupProgram.isEmpty())
            settings.folders.darwinSetupProgram = JoinPath(folder, "Darwin");
    });
}

} // namespace

bool ChooseLanguage()
{
    const QString table = GetProgramPath(ProgramPath::LanguageLibrary);
    const int saved = LastSettings()->language;
    const bool wantsGerman = ReadSetupInfo().value_or(saved == static_cast<int>(ProgramLanguage::English)
                                                          ? ProgramLanguage::English
                                                          : ProgramLanguage::German) == ProgramLanguage::German;
    const ProgramLanguage language =
        wantsGerman && FileExists(table) ? ProgramLanguage::German : ProgramLanguage::English;
    SetProgramLanguage(language);
    ChangeLastSettings([&](LastSettingsInfo& last) { last.language = static_cast<int>(language); });

    const bool isSound = LoadLanguageReplacementFile(GetProgramFolders().work, MainMenuTextIds());
    // The German texts are a table in the form of a replacement file; a site's own file takes its place.
    if (language == ProgramLanguage::German && !LanguageReplacementActive())
        LoadLanguageReplacements(ReadWholeFile(table).value_or(QByteArray()), MainMenuTextIds());
    LoadMonthNames();
    SetMonthNamesEnabled(Settings()->general.monthAsText);
    return isSound;
}

bool AskForConfigMode()
{
    const RequestResult answer =
        ShowRequestDialog(text::ZelkMessage, text::ConfigModeQuestion, text::ConfigurationButton, text::NormalButton);
    if (answer == REQ_NO)
        SetProgramMode(ProgramMode::Normal);
    return answer != REQ_CANCEL;
}

bool PrepareWorkFolder()
{
    const char* layout = GetProgramLanguage() == ProgramLanguage::German ? "grstdlayger.spl" : "grstdlayeng.spl";
    if (const QString source = JoinPath(GetProgramFolders().program, layout); FileExists(source))
        CopyFileRange(source, GetProgramPath(ProgramPath::StandardGraphLayout));

    const QString devices = GetProgramPath(ProgramPath::DeviceConfiguration);
    const bool firstStart = !FileExists(devices);
    if (const QString prepared = RemoveFileExtension(devices) + ".pre"; firstStart && FileExists(prepared))
        RenameFile(prepared, devices);
    if (IsNormalMode())
        BackUpAutostartLists();
    return firstStart;
}

bool InitializeProgram(const QStringList& arguments, bool ownsWorkFolder)
{
    OpenLogs(arguments);
    if (IsNormalMode() && ownsWorkFolder)
        RemoveLeftoverProjects();
    InitLogFolders();
    TheDAManager().SetRestartingItself(LastSettings()->smartQuitRestart && IsNormalMode() && !IsServiceMode());
    TheDAManager().PresetResumeFlag();
    TheMessageLog().LoadMessages(TheDAManager().IsResuming());
    ConnectCentralServer();
    if (!ReadUserFileAtStartup()) {
        WriteLogLine("Neither the user file nor its backup was read.");
        return false;
    }
    if (IsServiceMode())
        SetLoginSession({.loggedIn = true, .administratorSlot = 0, .lastUserName = GetServiceUserName()});
    RecordStart();

    if (ownsWorkFolder)
        RestoreCfgFile(GetProgramPath(ProgramPath::DeviceConfiguration));
    if (!LoadDeviceConfiguration()) {
        ServiceMessage(text::UnableToLoadConfiguration);
        WriteLogLine("Cannot load " + GetProgramPath(ProgramPath::DeviceConfiguration));
        return false;
    }
    if (ownsWorkFolder)
        LoadDeviceGaps();
    SetDefaultSetupPrograms();
    BuildDefaultColorList(Settings()->display.backgroundPercent);
    GetProcessCpuLoad();
    return true;
}

QStringList FindLeftoverFiles(const char* pattern)
{
    const FolderSettings folders = Settings()->folders;
    const QString folder = GetProgramPath(ProgramPath::TemporaryFolder);
    if (folders.useAlternativeSaving && IsSamePath(JoinPath(folder, ""), JoinPath(folders.alternativeSaving, "")))
        return {};
    QStringList files;
    GetSpecificFiles(files, folder, pattern);
    files.removeIf(IsRelocatedFile);
    files.removeIf(AwaitsGapImport);
    return files;
}

bool TestWorkFolder()
{
    const QString path = JoinPath(GetProgramFolders().work, "writetest.txt");
    if (OpenFileShared(path, OpenMode::Write))
        return true;
    ServiceMessageText(LoadResourceText(text::WorkingFolderReadOnly) + '\n' + path);
    return false;
}

void TestTemporaryFolder()
{
    const QString path = MakeTempFileName();
    if (OpenFileShared(path, OpenMode::Write).IsOpen())
        RemoveFile(path);
    else
        WriteTraceText("Cannot write to Temp-Directory:" + path);
}

bool TestAlternativeSaveFolder()
{
    if (!Settings()->folders.useAlternativeSaving || TheSaveManager().TestAlternativeDirectory())
        return true;
    ServiceMessage(text::AlternativeFolderReadOnly);
    return false;
}
