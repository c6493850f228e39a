#include "drivers/kit/management/recorder_setups.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/waits.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/recorder/transfer_blocks.h"
#include "drivers/kit/texts.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/device_suspension.h"
#include "platform/code_page.h"

namespace {

constexpr double ReceiveTimeout = 30;
constexpr double SendTimeout = 10;
constexpr double StoreTimeout = 30;
constexpr qsizetype LongestSetup = 10'000'000;
constexpr qsizetype ChunkSize = 1000;
constexpr int LongestLine = 200;

constexpr int UnlockAttempts = 31;
constexpr int UnlockPause = 1000;

constexpr QByteArrayView BasePart = "\r\nEU\r\n";
constexpr QByteArrayView StandardPart = "\r\nES\r\n";
constexpr QByteArrayView FirstTag = "\r\nST";
constexpr int LineEnd = 2;

/// Of a transfer that is given up.
void DropRest(int index)
{
    constexpr double SilenceSeconds = 0.5;
    SetDeviceTimeout(index, SilenceSeconds);
    DrainDeviceInput(index);
}

/// The size of the setup that follows.
std::optional<qsizetype> AskForSetup(int index, const QString& lastChannel)
{
    FlushDeviceInput(index);
    StringToDevice(index, FormatBytes("FE 4,1,%s\r\n", lastChannel));
    const std::optional<QByteArray> answer = StringFromDevice(index, LongestLine);
    if (!answer || answer->startsWith("E1"))
        return std::nullopt;
    const std::optional<TransferHead> head = ReadTransferHead(index);
    if (head && head->dataSize > 0 && head->dataSize <= LongestSetup)
        return head->dataSize;
    DropRest(index);
    return std::nullopt;
}

TransferResult ReceiveData(int index, qsizetype size, QByteArray& setup, BusyWindow* window)
{
    while (setup.size() < size) {
        const std::optional<QByteArray> chunk = ReadDeviceExactly(index, std::min(ChunkSize, size - setup.size()));
        if (!chunk)
            return TransferResult::Failed;
        setup += *chunk;
        if (window && !window->Update(static_cast<double>(setup.size()))) {
            DropRest(index);
            return TransferResult::Cancelled;
        }
    }
    SkipTransferEnd(index);
    return TransferResult::Done;
}

bool HasSetupPart(const QByteArray& setup, SetupPart part)
{
    const qsizetype base = setup.indexOf(BasePart);
    const qsizetype standard = setup.indexOf(StandardPart);
    return standard >= 0 && (part == SetupPart::Standard || (base >= 0 && base <= standard));
}

TransferResult SendPart(int index, const QByteArray& part, SendSetupOptions options, Text caption, bool refresh)
{
    const QString path = ReceivedSetupPath();
    if (!WriteWholeFile(path, part))
        return TransferResult::Failed;
    options.caption = caption;
    options.agreed = true;
    options.refresh = refresh;
    return SendSetupFileToDevice(path, index, options);
}

TransferResult SendBasePart(int index, const QByteArray& part, const SendSetupOptions& options)
{
    {
        const OpenedDevice opened(index, SendTimeout);
        if (!opened)
            return TransferResult::Failed;
        const WaitCursor waitCursor;
        for (int attempt = 0; attempt < UnlockAttempts && AskRecorder(index, "DS1").Begins("E1 151"); ++attempt)
            SleepMilliseconds(UnlockPause);
    }
    if (const TransferResult result = SendPart(index, part, options, text::SendingBaseSetup, false);
        result != TransferResult::Done)
        return result;
    const WaitCursor waitCursor;
    const OpenedDevice opened(index, StoreTimeout);
    return opened && AskRecorder(index, "XE STORE").IsAccepted() ? TransferResult::Done : TransferResult::Failed;
}

} // namespace

TransferResult ReadRecorderSetup(int index, const QString& lastChannel, QByteArray& setup)
{
    const RaisedTimeout timeout(index, ReceiveTimeout);
    const std::optional<qsizetype> size = AskForSetup(index, lastChannel);
    return size ? ReceiveData(index, *size, setup, nullptr) : TransferResult::Failed;
}

TransferResult ReceiveRecorderSetup(int index, const QString& lastChannel, QByteArray& setup)
{
    const OpenedDevice opened(index, ReceiveTimeout);
    const std::optional<qsizetype> size = opened ? AskForSetup(index, lastChannel) : std::nullopt;
    if (!size)
        return TransferResult::Failed;
    BusyWindow window(text::ReceivingSetup, static_cast<double>(*size));
    const BusySection busy;
    return ReceiveData(index, *size, setup, &window);
}

DeviceStatus ExportRecorderSetup(const DriverCall& call, const QString& lastChannel, const QString& extension)
{
    const QString path = ReceivedSetupPath();
    QByteArray setup;
    TransferResult result = ReceiveRecorderSetup(call.index, lastChannel, setup);
    if (result == TransferResult::Done && !WriteWholeFile(path, setup))
        result = TransferResult::Failed;
    UnlockRemoteDevice(call.index);
    call.block.status = ToDeviceStatus(result);
    AskDeviceSetupFileName(call.block, path, {.extension = extension});
    return call.block.status;
}

std::optional<QStringList> FindSetupTags(QByteArrayView setup)
{
    const qsizetype first = setup.indexOf(FirstTag);
    if (first < 0)
        return std::nullopt;
    QStringList tags;
    // "ST01,Boiler   "
    TextCursor lines(setup.sliced(first + LineEnd));
    while (lines.StartsWith("ST")) {
        const QByteArray line = lines.TakeLine();
        QString tag = FromCodePage(line.mid(line.indexOf(',') + 1));
        while (tag.endsWith(' '))
            tag.chop(1);
        tags += tag;
    }
    return tags;
}

QByteArray RecorderSetupOf(const QByteArray& file)
{
    return "\r\n" + FindDeviceSetupData(file).value_or(file).toByteArray();
}

bool IsDividedSetup(const QByteArray& setup)
{
    return setup.contains(BasePart) || setup.contains(StandardPart);
}

std::optional<SetupPart> AskPartOfSetup(const QByteArray& setup, const QString& path)
{
    SetupPart part = AskSetupPart();
    // A file may hold only the standard part.
    if (part == SetupPart::Complete && !HasSetupPart(setup, SetupPart::Base))
        part = SetupPart::Standard;
    if (part == SetupPart::None || HasSetupPart(setup, part))
        return part;
    ServiceMessageText(Format("%s\n%s", text::OperationFailed, path));
    return std::nullopt;
}

TransferResult SendSetupParts(int index, const QByteArray& setup, SetupPart part, SendSetupOptions options)
{
    if (!HasSetupPart(setup, part))
        return TransferResult::Failed;
    const qsizetype base = setup.indexOf(BasePart);
    const qsizetype standard = setup.indexOf(StandardPart);
    if (part != SetupPart::Standard) {
        const TransferResult result = SendBasePart(index, setup.mid(base + LineEnd, standard - base), options);
        if (result != TransferResult::Done || part == SetupPart::Base)
            return result;
    }
    return SendPart(index, setup.mid(standard + LineEnd) + "UD0\r\n", options, text::SendingStandardSetup, true);
}
