#include "features/remote/central/krs_operations.h"

#include "common/busy.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/audit/audit_reader.h"
#include "engine/hooks/notification_status.h"
#include "features/remote/central/krs_pending_data.h"
#include "features/remote/central/texts.h"
#include "features/remote/wire/payload_reader.h"

namespace {

constexpr int NumberSize = sizeof(std::int32_t);
constexpr int AdminLogAttempts = 6;
constexpr int AdminLogPauseMilliseconds = 1000;
constexpr char FetchedAuditExtension[] = "pnat";

QByteArray NumberBytes(std::int32_t number)
{
    ByteWriter writer;
    writer.Put(number);
    return writer.Bytes();
}

/// A server may keep the trailer with which a file came, or drop it. False for one that does not match.
bool WriteProtectedFile(const QString& path, const QByteArray& content)
{
    return VerifyBufferCrc(content, CrcCheck::Tolerant) &&
           WriteFileWithCrc(path, content, !HasCrcTrailer(content), FileAccess::OwnerOnly);
}

} // namespace

KRSOperations::KRSOperations(std::function<void()> reloadUserFile)
    : m_reloadUserFile(std::move(reloadUserFile)),
      m_manager({.message = [this](const KrsMessage& message) { HandleMessageToClient2(message); },
                 .sendPendingData = [this] { SendWhatIsPending(); },
                 .restored =
                     [this] {
                         SetUseBackupUserFile(false);
                         m_reloadUserFile();
                     }})
{
}

void KRSOperations::ClearError()
{
    TheNotificationStatus().centralServerError = false;
}

std::optional<bool> KRSOperations::QueryUserFile()
{
    const std::optional<int> size = AskNumber(KrsCode::GetUserFileSize);
    return size ? std::optional(*size > 0) : std::nullopt;
}

UserFileResult KRSOperations::FetchUserFile(bool lock)
{
    if (lock && AskNumber(KrsCode::ReserveUserFile).value_or(0) == 0)
        return UserFileResult::Refused;
    const std::optional<Download> file = Fetch(KrsCode::GetUserFileSize, KrsCode::GetUserFile);
    if (file && file->whole && !file->content.isEmpty() && WriteProtectedFile(UserFilePath(), file->content))
        return UserFileResult::Read;
    if (lock)
        ReleaseUserFile();
    return UserFileResult::Failed;
}

void KRSOperations::ReleaseUserFile()
{
    Send(KrsCode::ReleaseUserFile, NumberBytes(0));
}

bool KRSOperations::SendBackupFiles(const QString& name, const QStringList& paths)
{
    if (!m_manager.IsConnected())
        return false;
    std::optional<MessageWindow> window;
    if (IsUserInterfaceThread())
        window.emplace(text::ZelkServiceMessage, text::SavingToCentralServer);
    const auto send = [&](const QString& path) {
        return SendMessageWithFile(KrsCode::BatchFile, name + u'\\' + GetFileNameOfPath(path), path);
    };
    return std::ranges::all_of(paths, send) && Send(KrsCode::BatchComplete, WireText(name));
}

bool KRSOperations::SendArchivedFile(const QString& path)
{
    return SendMessageWithFile(KrsCode::ArchivedFile, GetFileNameOfPath(path), path);
}

bool KRSOperations::RequestBackupFile(const QString& path, const QString& folder)
{
    return AskForFiles(KrsCode::AskForBackup, KrsMessage::Kind::BackupFile, path, folder);
}

bool KRSOperations::RequestArchivedFile(const QString& name, const QString& folder)
{
    return AskForFiles(KrsCode::AskForArchivedFile, KrsMessage::Kind::ArchivedFile, name, folder);
}

bool KRSOperations::SendAuditRecord(const QByteArray& lines)
{
    // A worker, which may be the measurement thread, waits for no server: its record goes by way of the spool file. So
    // does one that would have to wait for a transfer.
    return IsUserInterfaceThread() &&
           m_manager.Request({.code = KrsCode::AuditText, .payload = lines, .waitsForTurn = false});
}

bool KRSOperations::FetchAuditFiles(const QString& folder, double from, double to)
{
    if (!m_manager.IsConnected())
        return false;
    for (const FoundFile& old : ListFiles(folder, QString("*.") + FetchedAuditExtension, false))
        RemoveFile(old.path);

    const TimeValue latest = std::min(to, GetLocalTimeSeconds() + SecondsPerDay);
    const TimeFields start = SplitTimeValue(std::max<TimeValue>(from, RuntimeZoneOffset));
    for (int month = start.month;; ++month) {
        const QString name = AuditFileName(MakeTimeValue({.month = month, .year = start.year}));
        const std::optional<Download> file = Fetch(KrsCode::GetAuditFileSize, KrsCode::GetAuditFile, WireText(name));
        const QString path = JoinPath(folder, ReplaceFileExtension(name, FetchedAuditExtension));
        if (!file || !file->whole || (!file->content.isEmpty() && !WriteWholeFile(path, file->content)))
            return false;
        const TimeValue lastDay = MakeTimeValue({.day = 0, .month = month + 1, .year = start.year});
        if (lastDay > latest)
            return true;
    }
}

bool KRSOperations::FetchAdminLog(const QString& path)
{
    for (int attempt = 0; attempt < AdminLogAttempts; ++attempt) {
        const std::optional<Download> log = Fetch(KrsCode::GetAdminLogSize, KrsCode::GetAdminLog);
        if (!log)
            return false;
        if (log->whole && (log->content.isEmpty() || WriteProtectedFile(path, log->content)))
            return true;
        // Somebody may have appended to it between the two requests.
        SleepMilliseconds(AdminLogPauseMilliseconds);
    }
    return false;
}

bool KRSOperations::RemoveAdminLog()
{
    return Send(KrsCode::RemoveAdminLog, NumberBytes(1));
}

bool KRSOperations::Send(KrsCode code, const QByteArray& payload)
{
    return m_manager.Request({code, payload}).has_value();
}

bool KRSOperations::SendMessageWithFile(KrsCode code, const QString& name, const QString& path)
{
    const WaitCursor wait;
    const bool sendable = m_manager.IsConnected() && GetFileSize64(path) < MaxKrsPayload;
    std::optional<QByteArray> content = sendable ? ReadWholeFile(path) : std::nullopt;
    const QByteArray namePart = WireText(name);
    return content && m_manager.Request({code, content->prepend(namePart), static_cast<int>(namePart.size())});
}

bool KRSOperations::Upload(KrsCode code, const QString& path)
{
    const WaitCursor wait;
    const QByteArray content = ReadFileToBuffer(path);
    return !content.isEmpty() && Send(code, content);
}

std::optional<int> KRSOperations::AskNumber(KrsCode code, const QByteArray& input)
{
    const std::optional<QByteArray> reply = m_manager.Request({code, input, 0, NumberSize});
    return reply && reply->size() == NumberSize ? std::optional(LoadLe<std::int32_t>(reply->constData()))
                                                : std::nullopt;
}

std::optional<KRSOperations::Download> KRSOperations::Fetch(KrsCode sizeCode, KrsCode contentCode,
                                                            const QByteArray& name)
{
    const WaitCursor wait;
    const std::optional<int> size = AskNumber(sizeCode, name);
    if (!size || *size < 0)
        return std::nullopt;
    const std::optional<QByteArray> content =
        *size == 0 ? QByteArray() : m_manager.Request({contentCode, name.isEmpty() ? NumberBytes(0) : name, 0, *size});
    return content ? std::optional(Download{*content, content->size() == *size}) : std::nullopt;
}

bool KRSOperations::AskForFiles(KrsCode code, KrsMessage::Kind answer, const QString& name, const QString& folder)
{
    const WaitCursor wait;
    m_inbox.Expect(answer, folder);
    const bool sent = Send(code, WireText(name));
    if (!sent)
        m_inbox.ExpectNothing();
    return sent;
}

void KRSOperations::HandleMessageToClient2(const KrsMessage& message)
{
    using enum KrsMessage::Kind;
    if (message.kind == UserFileChanged)
        m_reloadUserFile();
    else if (message.kind == BackupFile || message.kind == ArchivedFile)
        m_inbox.Receive(message);
}

void KRSOperations::SendWhatIsPending()
{
    if (m_sendingPending.exchange(true))
        return;
    Guarded("KRSConnectionManager::SendPendingData", [this] {
        SendPendingData({.auditText = [this](const QByteArray& text) { return Send(KrsCode::AuditText, text); },
                         .batch = std::bind_front(&KRSOperations::SendBackupFiles, this),
                         .file = std::bind_front(&KRSOperations::SendArchivedFile, this)});
    });
    m_sendingPending = false;
}
