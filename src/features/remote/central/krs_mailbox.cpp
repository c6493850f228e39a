#include "features/remote/central/krs_mailbox.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "features/remote/wire/payload_reader.h"
#include "platform/file_error.h"
#include "platform/shared_memory.h"

namespace {

// Two boxes, each a 32-bit flag and a text with its zero.
constexpr int BoxSize = 50000;
constexpr int FromServer = 0;
constexpr int ToServer = BoxSize;
constexpr int FlagSize = 4;
constexpr int TextCapacity = BoxSize - FlagSize;

constexpr int Looks = 101;
constexpr int LookMilliseconds = 200;

bool IsThere(const platform::SharedMemory& block)
{
    if (!block.IsOpen())
        WriteTraceText(Format("OpenFileMapping error %d", platform::LastErrorCode()));
    return block.IsOpen();
}

std::optional<LocalKRSSettings> ParseSettings(const QByteArray& answer)
{
    PayloadReader lines(answer);
    LocalKRSSettings settings;
    int kind = 0;
    if (!answer.startsWith("0,") || ScanNumbers(lines.RawLine(), kind, settings.number, settings.port) != 3)
        return std::nullopt;
    for (QString* line : {&settings.programPath, &settings.dataPath, &settings.firstExtra, &settings.secondExtra})
        *line = lines.Line().remove(u'\r');
    return settings;
}

} // namespace

std::optional<LocalKRSSettings> KRSMailbox::AwaitSettings() const
{
    for (int look = 0; look < Looks; ++look) {
        SleepMilliseconds(LookMilliseconds);
        const std::optional<QByteArray> answer = ReadKRSMailbox();
        if (!answer || !answer->isEmpty())
            return ParseSettings(answer.value_or(QByteArray()));
    }
    return std::nullopt;
}

bool KRSMailbox::SendSettings(const LocalKRSSettings& settings) const
{
    return WriteKRSMailbox(FormatBytes("1,%d,%d,0,0,0\n%s\n%s\n%s\n\n\n", settings.number, settings.port,
                                       settings.dataPath, settings.firstExtra, settings.secondExtra));
}

bool KRSMailbox::WriteKRSMailbox(const QByteArray& text) const
{
    const platform::SharedMemory block(m_name);
    return IsThere(block) && block.Write(ToServer + FlagSize, text.left(TextCapacity - 1).append('\0')) &&
           block.Write(ToServer, QByteArrayView("\1\0\0\0", FlagSize));
}

std::optional<QByteArray> KRSMailbox::ReadKRSMailbox() const
{
    const platform::SharedMemory block(m_name);
    if (!IsThere(block))
        return std::nullopt;
    if (block.Read(FromServer, FlagSize).count('\0') == FlagSize)
        return QByteArray();
    const QByteArray box = block.Read(FromServer + FlagSize, TextCapacity);
    block.Write(FromServer, QByteArray(FlagSize + 1, '\0'));
    return BeforeZero(box).toByteArray();
}
