#include "drivers/w750/setup/setup_transfer.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/w750/qorn/qorn_commands.h"
#include "drivers/w750/setup/setup_image.h"
#include "drivers/w750/setup/texts.h"
#include "drivers/w750/w750_driver.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/texts.h"
#include "engine/ftp/ftp_connection.h"
#include "engine/ftp/texts.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/texts.h"

#include <QScopeGuard>

namespace {

constexpr char SetupFileName[] = "SETUP.BIN";
constexpr double SaveSeconds = 45;
constexpr double LoadSeconds = 30;
constexpr int CardRestMilliseconds = 500;
constexpr int UploadRestMilliseconds = 1000;
constexpr int EndRestMilliseconds = 100;
constexpr int UploadAttempts = 4;
constexpr int CardErrorRetries = 5;

/// For the user or, in a quiet command, for its sender.
void Report(DeviceCommandBlock& block, const Text& message)
{
    if (block.quiet)
        block.text = LoadResourceText(message);
    else
        ServiceMessage(message);
}

bool OpenFtp(FTPConnection& ftp, int index, const W750DeviceInfo& settings, bool quiet)
{
    // A PFC controller is through before a window could show anything.
    const bool showProgress = !quiet && !W750IsPfc(settings.controllerCode);
    return ftp.Open(GetDevice(index).netAddress, settings.ftpPort, settings.loginUser, settings.loginPassword,
                    showProgress);
}

void EndTransfer(int index, const W750DeviceInfo& settings)
{
    W750WriteRegisters(index, W750BuildAccessCommand(QornCommand::EndTransfer, settings), settings.commandRegister);
}

int HaveSetupSaved(int index, W750DeviceInfo& settings)
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return QornAnswer::None;
    W750DetectRegisterMap(index, settings);
    const int result =
        W750RunCommand(index, settings, W750BuildAccessCommand(QornCommand::SaveSetup, settings), 1, SaveSeconds).code;
    EndTransfer(index, settings);
    return result;
}

/// The controller compares the CRC with that of the file.
int HaveSetupLoaded(int index, const W750DeviceInfo& settings, const QByteArray& setup)
{
    const WaitCursor waitCursor;
    const OpenedDevice opened(index);
    if (!opened)
        return QornAnswer::None;
    const QByteArray command =
        W750BuildAccessCommand(QornCommand::LoadSetup, settings).append(setup[1]).append(setup[0]);
    return W750RunCommand(index, settings, command, 1, LoadSeconds).code;
}

bool UploadSetup(int index, const W750DeviceInfo& settings, const QString& path)
{
    FTPConnection ftp;
    if (!OpenFtp(ftp, index, settings, false)) {
        ServiceMessage(text::CheckFtpLogin);
        return false;
    }
    const QString target = MakeControllerPath(settings, SetupFileName);
    for (int attempt = 1; !(ftp.IsOpen() && ftp.UploadFile(path, target)); ++attempt) {
        if (ftp.WasCancelled())
            return false;
        ftp.Close();
        if (attempt == UploadAttempts) {
            ServiceMessage(text::FtpUploadFailed);
            return false;
        }
        SleepMilliseconds(UploadRestMilliseconds);
        OpenFtp(ftp, index, settings, false);
    }
    return true;
}

} // namespace

QString MakeControllerPath(const W750DeviceInfo& settings, const QString& fileName)
{
    return (W750IsPfc(settings.controllerCode) ? "/home/codesys/QORN/" : "A:\\QORN\\") + fileName;
}

void W750DownloadSetupImage(DeviceCommandBlock& block)
{
    const int index = block.deviceIndex;
    W750DeviceInfo& settings = W750Driver::SettingsOf(GetDevice(index));
    block.status = DEV_STATUS_EXCEPTION;
    if (const int result = HaveSetupSaved(index, settings); result != QornAnswer::Done) {
        if (!block.quiet)
            ShowQornResult(result, index);
        return;
    }
    SleepMilliseconds(CardRestMilliseconds);
    FTPConnection ftp;
    if (!OpenFtp(ftp, index, settings, block.quiet))
        Report(block, text::CheckFtpLogin);
    else if (ftp.DownloadFile(MakeControllerPath(settings, SetupFileName), block.fileName))
        block.status = DEV_STATUS_CONTINUE;
    else if (ftp.WasCancelled())
        block.status = DEV_STATUS_CANCELLED;
    else
        Report(block, text::DeviceNotReady);
}

DeviceStatus ReceiveW750Setup(const DriverCall& call)
{
    const QString copy = MakeTempFileName();
    const auto removeCopy = qScopeGuard([&copy] { RemoveFile(copy); });
    DeviceCommandBlock& block = call.block;
    block.fileName = copy;
    W750DownloadSetupImage(block);
    block.fileName.clear();
    if (block.status != DEV_STATUS_CONTINUE)
        return block.status;
    if (!ReadW750SetupFile(copy)) {
        Report(block, text::FileWasModified);
        return DEV_STATUS_EXCEPTION;
    }
    AskDeviceSetupFileName(block, copy);
    return block.status;
}

DeviceStatus SendW750Setup(const DriverCall& call)
{
    const int index = call.index;
    const QString path = SelectDeviceSetupFile(index, text::SendSetup);
    call.block.fileName = path;
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    const QByteArray setup = ReadFileToBuffer(path);
    if (setup.size() != W750SetupImage::Size || !(IsW750SetupIntact(setup) || Startup()->masterControl)) {
        ServiceMessage(text::FileWasModified);
        return DEV_STATUS_EXCEPTION;
    }
    W750DeviceInfo& settings = W750Driver::SettingsOf(call.own);
    if (!FindQornController(index, settings).found) {
        ServiceMessage(text::CheckFtpLogin);
        return DEV_STATUS_ERROR;
    }
    int result = QornAnswer::CardError;
    {
        SuspendOnline(index);
        const auto resume = qScopeGuard([index] { ResumeDevice(index); });
        for (int retry = 0; result == QornAnswer::CardError && retry <= CardErrorRetries; ++retry) {
            if (!UploadSetup(index, settings, path))
                return DEV_STATUS_ERROR;
            result = HaveSetupLoaded(index, settings, setup);
        }
        if (const OpenedDevice opened(index); opened)
            EndTransfer(index, settings);
        SleepMilliseconds(EndRestMilliseconds);
    }
    if (result == QornAnswer::Done)
        QueryDeviceInfo(index);
    ServiceMessage(result == QornAnswer::Done ? text::SetupWasSent : text::OperationFailed);
    return result == QornAnswer::Done ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DeviceStatus ReadW750SetupUnits(const DriverCall& call, W750SetupUnits& units)
{
    constexpr float FirstWithSetup = 2.0F;
    constexpr float FirstWithMathUnits = 2.2F;
    constexpr int Attempts = 3;
    const W750DeviceInfo& settings = W750Driver::SettingsOf(call.own);
    // No file comes over a serial line.
    if (call.device.interfaceType != InterfaceType::ETHERNET || settings.markersOnly || !settings.useSetupFunctions ||
        settings.qornVersion < FirstWithSetup)
        return DEV_STATUS_CONTINUE;
    DeviceCommandBlock download(DEV_CMD_SETUP_EXPORT, call.index);
    download.quiet = true;
    download.fileName = MakeTempFileName();
    const auto removeFile = qScopeGuard([&download] { RemoveFile(download.fileName); });
    download.status = DEV_STATUS_EXCEPTION;
    for (int attempt = 0; attempt < Attempts && download.status == DEV_STATUS_EXCEPTION; ++attempt)
        W750DownloadSetupImage(download);
    if (download.status != DEV_STATUS_CONTINUE) {
        call.block.text = download.text;
        return download.status;
    }
    const std::optional<W750SetupImage> setup = ReadW750SetupFile(download.fileName);
    if (!setup)
        return DEV_STATUS_EXCEPTION;
    for (const W750SetupChannel& channel : setup->channels)
        units.channelUnits.push_back(channel.scaled ? std::optional(channel.unit) : std::nullopt);
    for (const W750SetupMath& channel : setup->mathChannels)
        units.mathUnits += settings.qornVersion >= FirstWithMathUnits ? channel.unit : QString();
    return DEV_STATUS_CONTINUE;
}
