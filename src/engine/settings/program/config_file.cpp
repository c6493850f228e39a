#include "engine/settings/program/config_file.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/damaged_file.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/devices/ports/port.h"
#include "engine/hooks/admin_log.h"
#include "engine/hooks/krs_client.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/web_notifications.h"
#include "engine/settings/program/config_keys.h"
#include "engine/settings/program/config_sections.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/texts.h"
#include "engine/settings/users/user_file.h"
#include "platform/process.h"

#include <algorithm>
#include <mutex>

namespace {

/// Never held while a message is shown.
std::mutex& FileMutex()
{
    static std::mutex mutex;
    return mutex;
}

QString PathOrDefault(const QString& path)
{
    return path.isEmpty() ? GetProgramPath(ProgramPath::GlobalConfiguration) : path;
}

/// Both files hold readable passwords of the mail and database servers.
bool ReplaceConfigFile(const QString& path)
{
    const std::scoped_lock lock(FileMutex());
    const QByteArray previous = ReadFileToBuffer(path);
    if (!WriteFileWithCrc(path, FormatConfigText(*Settings(), GetProgramFolders()), true, FileAccess::OwnerOnly))
        return false;
    if (!previous.isEmpty())
        WriteWholeFile(ReplaceFileExtension(path, "before"), previous, FileAccess::OwnerOnly);
    return true;
}

bool WriteConfigFile(const QString& path)
{
    if (Guarded("BaseConfigInfo::Save", [&] { return ReplaceConfigFile(path); }))
        return true;
    ServiceMessage(text::OperationFailed);
    return false;
}

void ReportCorruptFile(const QString& path, const QString& outcome = {})
{
    const QString message = Format("%s < %s > %s %s%s", text::Computer, platform::ComputerName(),
                                   text::ConfigurationFileCorrupt, path, outcome);
    // Nobody may be there when a start goes on with the measurements that a power cut has ended.
    constexpr int ReadingSeconds = 10;
    ShowRequestDialog(
        text::ZelkMessage, message, text::Ok, {},
        {.style = RequestStyle::NoCancel, .icon = PromptIcon::Warning, .autoCloseSeconds = ReadingSeconds});
    Connected<AdminLog>().AddAdminLogMessage(message);
}

/// A text file holds no zeros, but a failing disk may leave nothing else of it.
bool IsSpoilt(const QByteArray& content)
{
    return content.isEmpty() || content.contains('\0');
}

/// The settings from before their last change are better than none.
void RestoreSpoiltFile(const QString& path)
{
    const std::optional<QByteArray> content = ReadWholeFile(path);
    const QByteArray before = ReadFileToBuffer(ReplaceFileExtension(path, "before"));
    if (!content || !IsSpoilt(*content) || IsSpoilt(before) || !VerifyBufferCrc(before, CrcCheck::Strict))
        return;
    if (const auto kept = ReplaceDamagedFile(path, before, FileAccess::OwnerOnly))
        ReportCorruptFile(path, "\nThe settings from before their last change are used. The damaged file:\n" + *kept);
}

void TakeOverConfigText(QByteArrayView content)
{
    const std::scoped_lock lock(FileMutex());
    ProgramFolders folders = GetProgramFolders();
    ChangeSettings([&](BaseConfigInfo& settings) { ReadConfigText(content, settings, folders); });
    SetProgramFolders(folders);
}

void ReadConfigFile(const QString& path)
{
    std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content) {
        WriteLogLine("BaseConfig::Load");
        return;
    }
    if ((content->contains('\0') || !VerifyBufferCrc(*content, CrcCheck::Tolerant)) && !IsMasterControlOn())
        ReportCorruptFile(path);
    StripCrcTrailerFromBuffer(*content);
    if (!Guarded("BaseConfig::Load", [&] { TakeOverConfigText(*content); }))
        ServiceMessage(text::UnableToLoadConfiguration);
}

void CompleteSettings(BaseConfigInfo& settings, const BaseConfigLoadOptions& options)
{
    if (options.installedMode)
        settings.general.operationMode = *options.installedMode;
    if (settings.version < BaseConfigInfo::CurrentVersion) {
        settings.general.menuStyle = MenuStyle::Zelk;
        settings.version = BaseConfigInfo::CurrentVersion;
    }
    const QString setupPrograms = JoinPath(GetProgramFolders().program, "Setup programs");
    if (options.firstLoad && settings.folders.dxSetupProgram.isEmpty())
        settings.folders.dxSetupProgram = JoinPath(setupPrograms, "DX");
    if (options.firstLoad && settings.folders.darwinSetupProgram.isEmpty())
        settings.folders.darwinSetupProgram = JoinPath(setupPrograms, "Darwin");
}

/// False when the central server turns out to be of no use.
bool ReconnectCentralServer(const UserFileSettings& settings)
{
    KRSClient& client = Connected<KRSClient>();
    client.Disconnect();
    if (!settings.useKrs)
        return true;
    if (!client.Connect()) {
        const QString message = Format(text::KrsConnectionFailed, settings.krsComputerName);
        WriteLogLine(message);
        if (IsUserInterfaceThread())
            CollectedMessages() = message;
        return false;
    }
    if (client.QueryUserFile() == false) {
        client.Disconnect();
        return false;
    }
    SetUseBackupUserFile(false);
    return true;
}

void ApplyReloadedSettings(const BaseConfigInfo& before, const BaseConfigInfo& now)
{
    const bool centralServerChanged = now.userFile.useKrs != before.userFile.useKrs ||
                                      now.userFile.krsComputerName != before.userFile.krsComputerName ||
                                      now.userFile.krsPort != before.userFile.krsPort;
    if (centralServerChanged && !ReconnectCentralServer(now.userFile))
        return;
    if (now.web.active == before.web.active && now.web.port == before.web.port)
        return;
    Connected<WebNotifications>().StopWebServer();
    if (now.web.active)
        Connected<WebNotifications>().StartWebServer();
}

} // namespace

bool LoadBaseConfig(const QString& path, const BaseConfigLoadOptions& options)
{
    const QString file = PathOrDefault(path);
    const auto before = Settings();
    if (options.firstLoad)
        RestoreSpoiltFile(file);
    const bool exists = FileExists(file);
    // A file that merely cannot be opened has no size either, and must not give way to the defaults.
    const bool written = options.firstLoad && (!exists || ReadWholeFile(file) == QByteArray()) && WriteConfigFile(file);
    if (exists || written)
        ReadConfigFile(file);
    ChangeSettings([&](BaseConfigInfo& settings) { CompleteSettings(settings, options); });

    const auto settings = Settings();
    RegisterPathMacros();
    ApplySystemLogging(*settings, options.firstLoad ? TraceLevel() : TraceLevelOff);
    ThePortSwitches().noPing = settings->devices.noPing;
    SetMonthNamesEnabled(settings->general.monthAsText);
    if (!options.firstLoad)
        ApplyReloadedSettings(*before, *settings);
    return exists || written;
}

bool SaveBaseConfig(const QString& path)
{
    const auto settings = Settings();
    const QString file = PathOrDefault(path);
    const QByteArray before = ReadFileToBuffer(file);
    RegisterPathMacros();
    ApplySystemLogging(*settings, TraceLevelOff);
    if (!WriteConfigFile(file))
        return false;
    // Not every change is marked: with an old mail password the service would fail to send its alarms.
    RemoteClient& client = Connected<RemoteClient>();
    if (client.IsServiceConnectionOpen() && (settings->changedMark || ReadFileToBuffer(file) != before))
        client.ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_PROGRAM_SETTINGS);
    return true;
}

void ApplySystemLogging(const BaseConfigInfo& settings, int lowestLevel)
{
    SetTraceLevel(std::max(lowestLevel, settings.systemLogging ? TraceLevelBuffered : TraceLevelOff));
    SetTraceCategories(settings.logNumbers);
}

QByteArray FormatDllSection(const CustomDllSlots& dllSlots)
{
    return QByteArray(DllSectionKey) + "\r\n" + FormatDllSlots(dllSlots);
}

bool LoadDllSection(const QString& path)
{
    QByteArray content = ReadFileToBuffer(path);
    if (!VerifyBufferCrc(content, CrcCheck::Full))
        return false;
    StripCrcTrailerFromBuffer(content);
    TextCursor cursor(content);
    if (!cursor.TakeLine().contains(DllSectionKey))
        return false;
    ChangeSettings([&](BaseConfigInfo& settings) { ReadDllSection(cursor, settings.dllSlots); });
    return true;
}
