#include "engine/devices/config/device_config_file.h"

#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/damaged_file.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "common/system/thread_rules.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/config/config_keys.h"
#include "engine/devices/config/config_text.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/texts.h"
#include "engine/hooks/admin_log.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/texts.h"
#include "platform/file_error.h"

#include <QScopeGuard>

#include <cerrno>
#include <mutex>

namespace {

constexpr int LoadAttempts = 11;
constexpr int SaveAttempts = 6;
constexpr int RetryPauseMilliseconds = 200;

/// Keeps a save from another thread out of a load or a save. A load saves when the file is missing.
std::recursive_mutex fileMutex;

/// What this program last read from its file or wrote to it. Under `fileMutex`.
QByteArray knownContent;
std::atomic<bool> savesAfterLoading = false;

void NoteContent(const QString& path, const QByteArray& content)
{
    if (path == GetProgramPath(ProgramPath::DeviceConfiguration))
        knownContent = content;
}

/// A file of the present format only has to be complete: users edit it by hand.
bool IsIntact(const QByteArray& content)
{
    return content.startsWith(CfgKey::Header) ? HasCrcTrailer(content) : VerifyBufferCrc(content, CrcCheck::Tolerant);
}

/// Without the zeros that a failing disk leaves. Such a file is read where there is no better one.
bool IsComplete(const QByteArray& content)
{
    constexpr int LeastLost = 32;
    return content.contains(CfgKey::Devices) && !content.contains(QByteArray(LeastLost, '\0')) && IsIntact(content);
}

bool HasOtherInstanceSaved()
{
    const std::scoped_lock lock(fileMutex);
    QByteArray present = ReadFileToBuffer(GetProgramPath(ProgramPath::DeviceConfiguration));
    const bool isComplete = IsComplete(present);
    StripCrcTrailerFromBuffer(present);
    return isComplete && present != knownContent;
}

void ReportCorruptFile(const QString& path)
{
    const QString message = Format("%s %s", text::ConfigurationFileCorrupt, path);
    if (!IsServiceMode())
        ShowMessage(message, PromptIcon::Error);
    Connected<AdminLog>().AddAdminLogMessage(message);
    WriteTraceText(message);
}

/// The drivers' sections hold passwords that are only scrambled, so nobody else may read the file.
bool ReplaceFile(const QString& path, const QByteArray& content)
{
    for (int attempt = 1; !WriteFileWithCrc(path, content, true, FileAccess::OwnerOnly); ++attempt) {
        const int error = platform::LastErrorCode();
        const QString message = Format(text::CannotWriteConfigurationFile, error, path);
        WriteTraceText(message);
        if (error != EACCES || attempt == SaveAttempts) {
            ServiceMessageText(message);
            return false;
        }
        SleepMilliseconds(RetryPauseMilliseconds);
    }
    return true;
}

bool SaveWithBackup(const QString& path)
{
    const std::scoped_lock lock(fileMutex);
    WriteTrace(path, "SaveCfgFile1");
    const QByteArray content = Guarded("SaveCfgFile", FormatDeviceConfiguration);
    if (content.isEmpty()) {
        ServiceMessage(text::OperationFailed);
        return false;
    }
    const QByteArray previous = ReadFileToBuffer(path);
    if (!ReplaceFile(path, content))
        return false;
    NoteContent(path, content);
    if (IsComplete(previous))
        WriteWholeFile(ReplaceFileExtension(path, "bak"), previous, FileAccess::OwnerOnly);
    return true;
}

void HaveOtherInstanceReload()
{
    if (IsServiceMode())
        Connected<RemoteServer>().ZServSendMessage(ZCLIENT_MSG_SERVICE_CHANGED);
    else if (RemoteClient& client = Connected<RemoteClient>(); client.IsServiceConnectionOpen())
        client.ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_DEVICE_CONFIG_CHANGED);
}

} // namespace

DeviceManagerSettings& TheDeviceManagerSettings()
{
    static DeviceManagerSettings settings;
    return settings;
}

bool LoadCfgFile(const QString& path, CfgLoadFlags flags)
{
    AssertGuiThread();
    const std::scoped_lock lock(fileMutex);
    const bool quiet = flags.Has(CfgLoadFlag::Quiet);
    WriteTraceText(path);
    if (!FileExists(path)) {
        WriteTraceText("Config file not found, creating new one");
        SaveCfgFile(path);
    }
    std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content) {
        if (!quiet)
            BeepDefault();
        return false;
    }
    if ((content->isEmpty() || !IsIntact(*content)) && !IsMasterControlOn()) {
        if (!quiet)
            ReportCorruptFile(path);
        return false;
    }
    StripCrcTrailerFromBuffer(*content);
    const bool applied = Guarded("LoadCfgFile", [&] { return ApplyDeviceConfiguration(*content, flags); });
    if (applied)
        NoteContent(path, *content);
    return applied;
}

bool LoadCfgFileRetry(const QString& path, CfgLoadFlags flags)
{
    for (int attempt = 1; attempt < LoadAttempts; ++attempt) {
        if (LoadCfgFile(path, flags | CfgLoadFlag::Quiet))
            return true;
        // It could not be created either, which has been shown and need not be again.
        if (!FileExists(path))
            return false;
        SleepMilliseconds(RetryPauseMilliseconds);
    }
    return LoadCfgFile(path, flags);
}

bool RestoreCfgFile(const QString& path)
{
    const std::scoped_lock lock(fileMutex);
    const std::optional<QByteArray> damaged = ReadWholeFile(path);
    const QByteArray backup = ReadFileToBuffer(ReplaceFileExtension(path, "bak"));
    if (!damaged || IsComplete(*damaged) || !IsComplete(backup) || IsMasterControlOn())
        return false;
    const std::optional<QString> kept = ReplaceDamagedFile(path, backup, FileAccess::OwnerOnly);
    if (!kept)
        return false;
    const QString message = Format("%s %s\nIt has been replaced by its backup. The damaged file:\n%s",
                                   text::ConfigurationFileCorrupt, path, *kept);
    WriteLogLine(message);
    Connected<AdminLog>().AddAdminLogMessage(message);
    // Nobody may be there when a start goes on with the measurements that a power cut has ended.
    constexpr int ReadingSeconds = 10;
    if (!IsServiceMode())
        ShowRequestDialog(
            text::ZelkMessage, message, text::Ok, {},
            {.style = RequestStyle::NoCancel, .icon = PromptIcon::Warning, .autoCloseSeconds = ReadingSeconds});
    return true;
}

bool LoadDeviceConfiguration(DeviceScope scope)
{
    // Changes that do not fit the devices in use are undone by it.
    const auto saveLearnt = qScopeGuard([] {
        if (savesAfterLoading.exchange(false))
            SaveCfgFile();
    });
    CfgLoadFlags flags;
    flags.Assign(CfgLoadFlag::KeepDevicesInUse, scope == DeviceScope::NotInUse);
    if (!LoadCfgFileRetry(GetProgramPath(ProgramPath::DeviceConfiguration), flags))
        return false;
    UpdateAllDevices(scope);
    PrepareNetworkDevices(scope);
    InitDeviceIoLists();
    return true;
}

bool SaveCfgFile(const QString& path)
{
    if (!SaveWithBackup(path.isEmpty() ? GetProgramPath(ProgramPath::DeviceConfiguration) : path))
        return false;
    HaveOtherInstanceReload();
    return true;
}

void SaveLearntConfiguration()
{
    savesAfterLoading = IsServiceMode() && HasOtherInstanceSaved();
    if (!savesAfterLoading)
        SaveCfgFile();
}
