#include "alarms/logs/action_log_file.h"

#include "common/binary_io.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/numbers/crc16.h"
#include "common/strings/characters.h"
#include "common/time/clock.h"
#include "config/startup/program_paths.h"
#include "platform/code_page.h"

namespace {

constexpr std::uint16_t RecordMarker = 0x5555;
constexpr int ReservedBeforeLength = 4;
constexpr int ReservedAfterLength = 20;
constexpr int LongestSource = 258;
constexpr int LongestMessage = 500;

QByteArray EncodeMessage(const QString& message)
{
    QByteArray bytes = ToCodePage(message).replace("\r\n", "  ");
    qsizetype start = 0;
    while (start < bytes.size() && IsAsciiSpace(bytes[start]))
        ++start;
    return bytes.mid(start, LongestMessage);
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
    checked.PutBytes(ToCodePage(BlankControlChars(record.source)).left(LongestSource).append('\n'));
    checked.PutBytes(message);

    ByteWriter whole;
    whole.Put(ComputeCrc16(checked.Bytes()));
    whole.PutBytes(checked.Bytes());
    return whole.Bytes();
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
