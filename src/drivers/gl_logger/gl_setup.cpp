#include "drivers/gl_logger/gl_setup.h"

#include "common/busy.h"
#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "drivers/gl_logger/gl_channels.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/texts.h"

#include <QScopeGuard>

namespace {

constexpr double ExportTimeout = 5;

/// The commands that set one channel up; empty without an answer to each query.
QByteArray ReadChannelSetup(int index, const QByteArray& channel)
{
    QByteArray lines;
    for (const char* query : {":AMP:%s?", ":SPAN:%s?", ":SCAL:%s?", ":CALC:%s?"}) {
        const std::optional<QByteArray> reply = AskGL(index, FormatBytes(query, channel));
        if (!reply)
            return {};
        lines += *reply;
        // The range is only taken by itself.
        const qsizetype range = reply->indexOf("RANG");
        if (range >= 0 && QByteArrayView(query).startsWith(":AMP"))
            lines += ":AMP:" + channel + ':' + reply->mid(range).split(';').front().trimmed() + "\r\n";
    }
    return lines;
}

TransferResult ReceiveLines(const DriverCall& call, const GLDeviceInfo& settings, QByteArray& lines)
{
    BusyWindow window(text::ReceivingSetup, call.device.channels);
    const OpenedDevice opened(call.index, ExportTimeout, &window);
    if (!opened)
        return opened.Result() == OpenResult::Busy ? TransferResult::Cancelled : TransferResult::Failed;
    const BusySection busy;
    for (int position = 0; position < call.device.channels; ++position) {
        const QByteArray setup = ReadChannelSetup(call.index, settings.CommandName(position));
        if (setup.isEmpty())
            return TransferResult::Failed;
        lines += setup;
        if (!window.Update(position + 1))
            return TransferResult::Cancelled;
    }
    return TransferResult::Done;
}

} // namespace

DeviceStatus GLExportSetup(const DriverCall& call, const GLDeviceInfo& settings)
{
    const QString path = call.block.fileName.isEmpty() ? ReceivedSetupPath() : call.block.fileName;
    QByteArray lines;
    const TransferResult result = ReceiveLines(call, settings, lines);
    call.block.status = result == TransferResult::Cancelled ? DEV_STATUS_CANCELLED : DEV_STATUS_ERROR;
    if (result == TransferResult::Done)
        call.block.status = WriteDeviceSetupFile(path, call.device.type, lines) && AppendFileCrc(path, true)
                                ? DEV_STATUS_CONTINUE
                                : DEV_STATUS_EXCEPTION;
    AskDeviceSetupFileName(call.block, path);
    return call.block.status;
}

DeviceStatus GLRestoreSetup(const DriverCall& call)
{
    const QString file = SelectDeviceSetupFile(call.index, text::SendSetup);
    if (file.isEmpty())
        return DEV_STATUS_CANCELLED;
    call.block.fileName = file;
    const QString copy = MakeTempFileName();
    const auto removeCopy = qScopeGuard([&copy] { RemoveFile(copy); });
    QByteArray setup = ReadFileToBuffer(file);
    StripCrcTrailerFromBuffer(setup);
    // At the end the logger stores what it was sent.
    if (setup.isEmpty() || !WriteWholeFile(copy, setup + "*SAV\r\n"))
        return DEV_STATUS_ERROR;
    const TransferResult result =
        SendSetupFileToDevice(copy, call.index, {.refresh = true, .displayName = file, .query = "*IDN?\r\n"});
    if (!call.device.inUse) {
        if (const OpenedDevice opened(call.index); opened)
            SendToGL(call.index, ":STAT:LOCK OFF");
    }
    if (result == TransferResult::Failed)
        return DEV_STATUS_ERROR;
    return result == TransferResult::Done ? DEV_STATUS_CONTINUE : DEV_STATUS_CANCELLED;
}
