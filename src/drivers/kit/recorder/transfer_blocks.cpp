#include "drivers/kit/recorder/transfer_blocks.h"

#include "common/busy.h"
#include "common/log/service_message.h"
#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "platform/atomic_file.h"
#include "platform/code_page.h"

#include <QScopeGuard>

namespace {

constexpr int HeadSize = 8;
constexpr int FlagsOffset = 4;
constexpr char LastBlock = 0x01;
/// What the length counts beside the data: the flags, three bytes, and two behind the data.
constexpr int CountedBesideData = 6;
constexpr int EndSize = 2;

constexpr double FileTimeout = 30;
constexpr int LongestLine = 200;
constexpr qsizetype LongestBlock = 100'000;

FileTransfer ReceiveBlocks(int index, const QByteArray& next, platform::AtomicFile& target)
{
    for (;; StringToDevice(index, next + "\r\n")) {
        PumpOneMessage();
        const std::optional<QByteArray> answer = StringFromDevice(index, LongestLine);
        if (answer && answer->startsWith("E1")) {
            ServiceMessageText(FromCodePage(*answer).trimmed());
            return FileTransfer::Refused;
        }
        const std::optional<TransferHead> head = answer ? ReadTransferHead(index) : std::nullopt;
        if (head && head->dataSize == 0)
            return FileTransfer::Complete;
        const std::optional<QByteArray> data =
            head && head->dataSize <= LongestBlock ? ReadDeviceExactly(index, head->dataSize) : std::nullopt;
        if (!data || !SkipTransferEnd(index))
            return FileTransfer::Silent;
        if (!target.Write(*data))
            return FileTransfer::NotStored;
        if (head->isLast)
            return FileTransfer::Complete;
    }
}

} // namespace

std::optional<TransferHead> ReadTransferHead(int index)
{
    const std::optional<QByteArray> head = ReadDeviceExactly(index, HeadSize);
    if (!head)
        return std::nullopt;
    const char flags = (*head)[FlagsOffset];
    const auto length = RecorderBlockReader(*head, RecorderBlockReader::OrderOf(flags)).Get<std::int32_t>();
    if (length < 0)
        return std::nullopt;
    return TransferHead{std::max(length - CountedBesideData, 0), (flags & LastBlock) != 0};
}

bool SkipTransferEnd(int index)
{
    return ReadDeviceExactly(index, EndSize).has_value();
}

FileTransfer ReceiveRecorderFile(int index, const QByteArray& request, const QByteArray& next, const QString& path)
{
    platform::AtomicFile target(path);
    if (!target)
        return FileTransfer::NotStored;
    // The listing before it may have a longer one.
    const double timeout = SetDeviceTimeout(index, FileTimeout);
    const auto restoreTimeout = qScopeGuard([=] { SetDeviceTimeout(index, timeout); });
    if (AskRecorder(index, "BO 0").kind == RecorderReply::Kind::None)
        return FileTransfer::Silent;
    StringToDevice(index, request + "\r\n");
    const FileTransfer result = ReceiveBlocks(index, next, target);
    return result == FileTransfer::Complete && !target.Commit() ? FileTransfer::NotStored : result;
}
