#include "features/alarms/logs/action_log_file.h"

#include "common/binary_io.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/numbers/crc16.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "drivers/kit/management/texts.h"
#include "engine/settings/startup/program_paths.h"
#include "features/alarms/logs/texts.h"

#include <algorithm>
#include <span>

namespace {

constexpr std::uint16_t RecordMarker = 0x5555;
constexpr int ReservedBeforeLength = 4;
constexpr int ReservedAfterLength = 20;
constexpr int LongestSource = 258;
constexpr int LongestMessage = 500;

constexpr int MarkerOffset = 2;
constexpr int KindOffset = 4;
constexpr int StatusOffset = 5;
constexpr int TimeOffset = 6;
constexpr int LengthOffset = 18;
constexpr int HeaderSize = 40;
constexpr char MarkerBytes[] = "UU";

// By status.
constexpr Text SmsStatusTexts[] = {text::ActionSent, text::SetupErrorColumn, text::ActionNoServiceCentre,
                                   text::ActionModemError, text::ActionReceived};
constexpr Text EmailStatusTexts[] = {
    text::ActionSent,           text::SetupErrorColumn,           text::ActionNoMailServer,
    text::ActionInvalidAddress, text::ActionAuthenticationFailed, text::ActionSenderRefused};

QByteArray EncodeMessage(const QString& message)
{
    const QString line = QString(message).replace("\r\n", "  ");
    const auto start = std::ranges::find_if_not(line, [](QChar letter) { return IsAsciiSpace(letter.toLatin1()); });
    return ToStoredText(line.sliced(start - line.begin()), LongestMessage);
}

QByteArray EncodeRecord(const ActionLogRecord& record)
{
    const QByteArray message = EncodeMessage(record.message);
    ByteWriter checked;
    checked.Put(RecordMarker);
    checked.Put(record.kind);
    checked.Put(record.status);
    checked.Put<double>(record.time);
    checked.PutZeros(ReservedBeforeLength);
    checked.Put(static_cast<std::uint16_t>(message.size()));
    checked.PutZeros(ReservedAfterLength);
    // The reader finds the message behind the first line feed.
    checked.PutBytes(ToStoredText(BlankControlChars(record.source), LongestSource).append('\n'));
    checked.PutBytes(message);

    ByteWriter whole;
    whole.Put(ComputeCrc16(checked.Bytes()));
    whole.PutBytes(checked.Bytes());
    return whole.Bytes();
}

/// The source line at the start of `bytes` with its line feed; without one, as much as a source line can be long.
QByteArrayView SourceLine(QByteArrayView bytes)
{
    const QByteArrayView longest = bytes.first(std::min<qsizetype>(bytes.size(), LongestSource + 1));
    const qsizetype end = longest.indexOf('\n');
    return end < 0 ? longest : longest.first(end + 1);
}

ActionLogRecord DecodeRecord(QByteArrayView record, qsizetype sourceSize)
{
    const QString source = FromStoredText(record.sliced(HeaderSize, sourceSize));
    return {.kind = static_cast<ActionLogKind>(record[KindOffset]),
            .status = static_cast<ActionLogStatus>(record[StatusOffset]),
            .time = LoadLe<double>(record.data() + TimeOffset),
            .source = source.section(u'\n', 0, 0).section(u'\r', 0, 0),
            .message =
                FromStoredText(record.sliced(HeaderSize + sourceSize)).replace(u'\r', u' ').replace(u'\n', u' ')};
}

/// Reads the record at the start of `rest`, which holds a whole header, and returns what follows it.
QByteArrayView ReadRecord(QByteArrayView rest, ActionLogContent& content)
{
    const qsizetype sourceSize = SourceLine(rest.sliced(HeaderSize)).size();
    const int messageSize = std::min<int>(LoadLe<std::uint16_t>(rest.data() + LengthOffset), LongestMessage);
    const qsizetype size = HeaderSize + sourceSize + messageSize;
    const QByteArrayView record = rest.first(std::min(size, rest.size()));
    if (record.size() == size && ComputeCrc16(record.sliced(MarkerOffset)) == LoadLe<std::uint16_t>(record.data())) {
        content.records.push_back(DecodeRecord(record, sourceSize));
        return rest.sliced(size);
    }
    content.damaged = true;
    // Of a record that a power cut has torn the length means nothing, and sound records may lie within it.
    const qsizetype marker = rest.indexOf(MarkerBytes, MarkerOffset + 1);
    return marker < 0 ? QByteArrayView() : rest.sliced(marker - MarkerOffset);
}

QString StatusText(std::span<const Text> texts, ActionLogStatus status)
{
    const auto index = static_cast<std::size_t>(status);
    return index < texts.size() ? LoadResourceText(texts[index]) : QString::number(index);
}

} // namespace

QString GetActionLogFileName(TimeValue time)
{
    const TimeFields fields = SplitTimeValue(time);
    return JoinPath(GetProgramPath(ProgramPath::AlarmActionLogFolder),
                    Format("%d_%02d.aal", fields.year, fields.month));
}

void ActionLogFile::SaveAlarmActionLog(const ActionLogRecord& record)
{
    Guarded("SaveAlarmActionLog", [&] {
        if (File file = OpenFileShared(GetActionLogFileName(GetLocalTimeSeconds()), OpenMode::Append))
            file.Write(EncodeRecord(record));
    });
}

std::optional<ActionLogContent> ReadActionLog(const QString& path)
{
    const std::optional<QByteArray> bytes = ReadWholeFile(path);
    if (!bytes)
        return std::nullopt;
    ActionLogContent content;
    for (QByteArrayView rest = *bytes; rest.size() >= HeaderSize;)
        rest = ReadRecord(rest, content);
    return content;
}

QString ActionKindText(const ActionLogRecord& record)
{
    switch (record.kind) {
    case ActionLogKind::Sms:
        return QStringLiteral("SMS");
    case ActionLogKind::Email:
        return QStringLiteral("Email");
    case ActionLogKind::SmsRead:
        return QStringLiteral("SMS Read");
    }
    return QString::number(static_cast<int>(record.kind));
}

QString ActionStatusText(const ActionLogRecord& record)
{
    switch (record.kind) {
    case ActionLogKind::Sms:
        return StatusText(SmsStatusTexts, record.status);
    case ActionLogKind::Email:
        return StatusText(EmailStatusTexts, record.status);
    case ActionLogKind::SmsRead:
        return LoadResourceText(record.status == ActionLogStatus::Sent ? text::ActionSent : text::SetupErrorColumn);
    }
    return StatusText({}, record.status);
}
