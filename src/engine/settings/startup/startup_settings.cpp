#include "engine/settings/startup/startup_settings.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/files/write_test.h"
#include "common/format.h"
#include "common/log/journal.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "common/system/registry.h"
#include "common/time/clock.h"
#include "engine/devices/ports/port.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/published.h"
#include "engine/settings/startup/instance_folders.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_keys.h"
#include "engine/settings/texts.h"
#include "platform/process.h"
#include "platform/stop_signal.h"

#include <QStandardPaths>

#include <algorithm>

namespace {

constexpr char KeyFileStem[] = "#zelk";
constexpr char StandardKeyFile[] = "#zelk.ini";
constexpr char ChoiceKeyPath[] = "Software\\Vostrel\\ZELK8.1";
constexpr char ChoiceValueName[] = "LastIniFile9";

Published<StartupSettings>& PublishedStartupSettings()
{
    static Published<StartupSettings> settings;
    return settings;
}

bool IsStandardKeyFile(const QString& path)
{
    return GetFileNameOfPath(path).compare(StandardKeyFile, Qt::CaseInsensitive) == 0;
}

std::optional<QString> OfferKeyFiles(QStringList files)
{
    std::ranges::stable_partition(files, IsStandardKeyFile);
    QStringList names;
    for (const QString& file : files)
        names += IsStandardKeyFile(file) ? "STD" : GetFileBaseName(file).mid(qstrlen(KeyFileStem)).toUpper();
    const int chosen = RunSelectionWindow(names, text::SelectCaption);
    return chosen >= 0 && chosen < files.size() ? std::optional(files[chosen]) : std::nullopt;
}

QString ChooseKeyFile(const QString& programFolder, bool offerChoice)
{
    const QString standard = JoinPath(programFolder, StandardKeyFile);
    QStringList files;
    if (GetSpecificFiles(files, programFolder, Format("%s*.ini", KeyFileStem), {.sort = FileSort::ByName}) == 0)
        return standard;
    if (const auto chosen = offerChoice ? OfferKeyFiles(files) : std::nullopt) {
        WriteRegistryValue(ChoiceKeyPath, ChoiceValueName, chosen->toUtf8() + '\0');
        return *chosen;
    }
    const QByteArray remembered = ReadRegistryValue(ChoiceKeyPath, ChoiceValueName).value_or(QByteArray());
    return remembered.size() > 1 ? QString::fromUtf8(remembered.constData()) : standard;
}

QString GivenFolder(const QString& value, const QString& programFolder)
{
    return WithTrailingSeparator(value.isEmpty() ? programFolder : value);
}

/// Named after the program folder, so that installations side by side stay apart. "bin" names no installation.
QString DefaultFolder(QStandardPaths::StandardLocation location, const QString& programFolder)
{
    QString name = GetFileNameOfPath(WithoutTrailingSeparator(programFolder));
    if (name.isEmpty() || name == "bin")
        name = QString::fromUtf8(text::ApplicationTitle.wording);
    const QString base = QStandardPaths::writableLocation(location);
    const QString folder = WithTrailingSeparator(JoinPath(base, name));
    return !base.isEmpty() && EnsureDirectoryExists(folder) ? folder : programFolder;
}

/// After a power cut the system may mount the drive later. In the folder that is left under it, the program would
/// begin anew, without devices and projects. False when nobody wants to wait any longer.
bool AwaitWorkDrive(const QString& folder)
{
    constexpr int PollMilliseconds = 100;
    if (!HasUnmountedDrive(folder))
        return true;
    const QString status = "Waiting for the drive of the working folder " + folder;
    WriteJournal(status);
    BusyWindow window("ZELK", 1, {BusyFlag::NoProgressBar, BusyFlag::Modal});
    // A service that waits, too, is to have the folder first, and measure.
    int looks = IsServiceMode() ? 1 : 30;
    while (window.Update(0, status) && !platform::IsStopRequested()) {
        if (!HasUnmountedDrive(folder) && --looks == 0)
            return true;
        SleepMilliseconds(PollMilliseconds);
    }
    return false;
}

QString SettleWorkFolder(const std::optional<QString>& given, const QString& programFolder)
{
    if (!given)
        return DefaultFolder(QStandardPaths::GenericDataLocation, programFolder);
    const QString folder = GivenFolder(*given, programFolder);
    if (!EnsureDirectoryExists(folder) || !CanWriteTestFile(JoinPath(folder, "~testfile~.txt")))
        ServiceMessageText("Cannot write working directory:\n" + folder);
    return folder;
}

/// The scratch folder of the start-up settings; a given one also becomes the place for temporary file names.
QString SettleTemporaryFolder(const std::optional<QString>& given, const ProgramFolders& folders)
{
    QString folder = GetTempDirectory();
    if (given) {
        folder = ApplyPathSubstitutions(GivenFolder(*given, folders.program));
        SetTempDirectory(folder);
    } else if (const QString own = JoinPath(folders.work, "TEMP");
               EnsureDirectoryExists(own) && CanWriteTestFile(JoinPath(own, "##writetest.xxx"))) {
        folder = WithTrailingSeparator(own);
    }
    if (const QString probe = MakeTempFileName(); probe.isEmpty())
        ServiceMessageText(Format("Temp directory not available or writable !!!\n%s", GetTempDirectory()));
    else
        RemoveFile(probe);
    return folder;
}

QString CreatedFolder(const QString& parent, const char* name)
{
    const QString folder = JoinPath(parent, name);
    EnsureDirectoryExists(folder);
    return folder;
}

void DeriveProgramFolders(ProgramFolders& folders, const QString& documents)
{
    folders.projects = CreatedFolder(documents, "Projects");
    folders.batches = CreatedFolder(folders.work, "Batches");
    folders.math = CreatedFolder(documents, "MathFiles");
    folders.layouts = CreatedFolder(documents, "Layouts");
    folders.setups = CreatedFolder(folders.work, "Setups");
    folders.exports = CreatedFolder(documents, "Export");
    folders.imports = CreatedFolder(documents, "Import");
    folders.scripts = CreatedFolder(folders.work, "Scripts");
    folders.localConfig = CreatedFolder(folders.work, "LocalConfigs");
    folders.batchSessions = folders.batchDatabase = WithoutTrailingSeparator(folders.work);
}

void DeriveSettingsFolders(BaseConfigInfo& settings, const QString& work)
{
    settings.web.rootFolder = CreatedFolder(work, "WebServer");
    settings.folders.alternativeSaving = GetProgramPath(ProgramPath::TemporaryFolder);
    settings.folders.templates = CreatedFolder(work, "Templates");
    settings.folders.batchExternalStorage = CreatedFolder(work, "BatchExternalStorage");
    settings.gapFilling.importFolder = CreatedFolder(work, "FGFData");
    settings.gapFilling.backupFolder = CreatedFolder(work, "FGFBackup");
}

void CreateFixedFolders()
{
    using enum ProgramPath;
    for (const ProgramPath folder :
         {DeviceDataFolder, BackupsFolder, AlarmActionLogFolder, GlobalAlarmsFolder, ProfilesFolder, InfraredFolder})
        EnsureDirectoryExists(GetProgramPath(folder));
}

void ApplySwitches(const StartupKeys& keys)
{
    SetTraceLevel(std::max(TraceLevel(), keys.traceLevel));
    if (keys.serviceRun) {
        WriteTraceText("Service request *******");
        SetServiceMode(true);
    }
    if (keys.offerConfigMode)
        SetProgramMode(ProgramMode::Config);
    PortSwitches& ports = ThePortSwitches();
    ports.noPing = keys.noPing;
    ports.gpibPause = keys.gpibPause;
    ports.unawaitedSerialWrites = keys.settings.options.Has(ProgramOption::UnawaitedSerialWrites);
}

StartupKeys ReadStartupKeys(const StartupRequest& request, const QString& programFolder)
{
    StartupKeys keys;
    ReadCommandLine(request.arguments, keys);
    // The user means these from where he stands; looking for key files changes the program's current folder.
    for (QString* path : {&keys.settings.keyFile, &keys.settings.commandLineDocument}) {
        if (!path->isEmpty())
            *path = MakeAbsolutePath(*path);
    }
    if (keys.settings.keyFile.isEmpty())
        keys.settings.keyFile = ChooseKeyFile(programFolder, request.chooseKeyFile);
    ReadKeyFile(ReadFileToBuffer(keys.settings.keyFile), keys);
    return keys;
}

} // namespace

std::shared_ptr<const StartupSettings> Startup()
{
    return PublishedStartupSettings().Snapshot();
}

void ChangeStartupSettings(const std::function<void(StartupSettings&)>& change)
{
    PublishedStartupSettings().Change(change);
}

bool IsMasterControlOn()
{
    return Startup()->masterControl;
}

bool LoadStartupSettings(const StartupRequest& request)
{
    ProgramFolders folders;
    folders.program = request.programFolder.isEmpty() ? GetFileDirectory(platform::ExecutablePath())
                                                      : WithTrailingSeparator(request.programFolder);
    StartupKeys keys = ReadStartupKeys(request, folders.program);
    ApplySwitches(keys);

    // A relative folder of the key file must mean the same place for the whole run.
    ChangeCurrentDirectory(folders.program);
    for (std::optional<QString>* folder : {&keys.workFolder, &keys.documentFolder}) {
        if (!folder->value_or(QString()).isEmpty())
            *folder = MakeAbsolutePath(**folder);
    }

    if (keys.workFolder && !AwaitWorkDrive(GivenFolder(*keys.workFolder, folders.program)))
        return false;

    StartupSettings& settings = keys.settings;
    folders.work = SettleWorkFolder(keys.workFolder, folders.program);
    settings.documentFolder = keys.documentFolder ? GivenFolder(*keys.documentFolder, folders.program)
                                                  : DefaultFolder(QStandardPaths::DocumentsLocation, folders.program);
    DeriveProgramFolders(folders, settings.documentFolder);
    SetProgramFolders(folders);

    settings.temporaryFolder = SettleTemporaryFolder(keys.temporaryFolder, folders);
    if (settings.customLibrary.isEmpty())
        settings.customLibrary = JoinPath(JoinPath(folders.program, "custom"), "custom.so");
    ChangeStartupSettings([&](StartupSettings& published) { published = settings; });

    ChangeSettings([&](BaseConfigInfo& defaults) { DeriveSettingsFolders(defaults, folders.work); });
    CreateFixedFolders();
    return true;
}

void TakeOverAutostartLists()
{
    for (const ProgramPath path : {ProgramPath::AutostartList, ProgramPath::BatchAutostartList}) {
        const QString list = GetProgramPath(path);
        const QString handedOver = ReplaceFileExtension(list, "service");
        const std::optional<QByteArray> content = ReadWholeFile(handedOver);
        if (content && WriteWholeFile(list, *content))
            RemoveFile(handedOver);
    }
}

void UseCompanionTemporaryFolder()
{
    constexpr auto Name = "ZELKServiceClient";
    const QString shared = WithoutTrailingSeparator(GetProgramPath(ProgramPath::TemporaryFolder));
    if (GetFileNameOfPath(shared) == Name)
        return;
    const QString own = WithTrailingSeparator(CreatedFolder(shared, Name));
    // The views of a companion that was killed would keep their names from those of this one.
    for (const FoundFile& file : ListFiles(own, "*.pro", false))
        RemoveFile(file.path);
    SetTempDirectory(own);
    ChangeStartupSettings([&](StartupSettings& settings) { settings.temporaryFolder = own; });
}
