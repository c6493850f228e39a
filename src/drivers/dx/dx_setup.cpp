#include "drivers/dx/dx_setup.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/waits.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_identification.h"
#include "drivers/dx/dx_link.h"
#include "drivers/dx/dx_transfer.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/management/maker_setups.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/texts.h"
#include "engine/settings/program/settings.h"

#include <QScopeGuard>

namespace {

constexpr double ReceiveTimeout = 30;
constexpr double SendTimeout = 10;
constexpr double StoreTimeout = 30;
constexpr qsizetype LongestSetup = 10'000'000;
constexpr qsizetype ChunkSize = 1000;
constexpr int LongestLine = 200;

constexpr int StopChecks = 31;
constexpr int UnlockAttempts = 31;
constexpr int UnlockPause = 1000;

// Lines that open the two parts of a setup.
constexpr QByteArrayView BasePart = "\r\nEU\r\n";
constexpr QByteArrayView StandardPart = "\r\nES\r\n";
constexpr QByteArrayView FirstTag = "\r\nST";
constexpr int LineEnd = 2;

/// Of the files of the maker's program.
QString MakerExtension(DeviceType type, bool secure = false)
{
    if (IsLargeDX(type))
        return secure ? "pel" : "pdl";
    return IsCX(type) ? "pcl" : "pnl";
}

QString MakerPatterns(DeviceType type)
{
    return IsLargeDX(type) ? ";*.pdl;*.pel" : ";*." + MakerExtension(type);
}

/// Of a transfer that is given up.
void DropRest(int index)
{
    constexpr double SilenceSeconds = 0.5;
    SetDeviceTimeout(index, SilenceSeconds);
    DrainDeviceInput(index);
}

TransferResult ReceiveData(int index, qsizetype size, QByteArray& setup)
{
    BusyWindow window(text::ReceivingSetup, static_cast<double>(size));
    const BusySection busy;
    while (setup.size() < size) {
        const std::optional<QByteArray> chunk = ReadDeviceExactly(index, std::min(ChunkSize, size - setup.size()));
        if (!chunk)
            return TransferResult::Failed;
        setup += *chunk;
        if (!window.Update(static_cast<double>(setup.size()))) {
            DropRest(index);
            return TransferResult::Cancelled;
        }
    }
    SkipDXTransferEnd(index);
    return TransferResult::Done;
}

TransferResult DXExportSetup(const DriverCall& call, QByteArray& setup)
{
    const OpenedDevice opened(call.index, ReceiveTimeout);
    if (!opened)
        return TransferResult::Failed;
    FlushDeviceInput(call.index);
    StringToDevice(call.index, FormatBytes("FE 4,1,%s\r\n", DXLastChannelName(call.device)));
    const std::optional<QByteArray> answer = StringFromDevice(call.index, LongestLine);
    if (!answer || answer->startsWith("E1"))
        return TransferResult::Failed;
    const std::optional<DXTransferHead> head = ReadDXTransferHead(call.index);
    if (!head || head->dataSize == 0 || head->dataSize > LongestSetup) {
        DropRest(call.index);
        return TransferResult::Failed;
    }
    return ReceiveData(call.index, head->dataSize, setup);
}

// Sending

/// Has the recorder rest while it lives, and the measurement keep away.
class RestingRecorder {
public:
    RestingRecorder(const DriverCall& call, Flags<DXState> running) : m_call(call), m_running(running)
    {
        SuspendOnline(call.index);
        const OpenedDevice opened(call.index, SendTimeout);
        if (!opened)
            return;
        AskRecorder(call.index, "PS1");
        AskRecorder(call.index, "TL1");
        m_rests = AwaitDXStateEnd(call.index, DXState::Recording, StopChecks);
    }

    ~RestingRecorder()
    {
        if (m_running.HasAny({DXState::Recording, DXState::Computing})) {
            if (const OpenedDevice opened(m_call.index); opened)
                DXStartDAQ(m_call, m_running);
        }
        ResumeDevice(m_call.index);
    }

    RestingRecorder(const RestingRecorder&) = delete;
    RestingRecorder& operator=(const RestingRecorder&) = delete;

    explicit operator bool() const { return m_rests; }

private:
    const DriverCall& m_call;
    const Flags<DXState> m_running;
    bool m_rests = false;
};

TransferResult SendPart(int index, const QByteArray& part, Text caption, bool refresh)
{
    const QString path = ReceivedSetupPath();
    if (!WriteWholeFile(path, part))
        return TransferResult::Failed;
    // The recorder refuses the settings of equipment that it lacks.
    return SendSetupFileToDevice(
        path, index, {.caption = caption, .agreed = true, .refresh = refresh, .acceptedReplies = {"E1 398"}});
}

TransferResult SendBasePart(int index, const QByteArray& part)
{
    {
        const OpenedDevice opened(index, SendTimeout);
        if (!opened)
            return TransferResult::Failed;
        const WaitCursor waitCursor;
        for (int attempt = 0; attempt < UnlockAttempts && AskRecorder(index, "DS1").Begins("E1 151"); ++attempt)
            SleepMilliseconds(UnlockPause);
    }
    if (const TransferResult result = SendPart(index, part, text::DXSendingBaseSetup, false);
        result != TransferResult::Done)
        return result;
    const WaitCursor waitCursor;
    const OpenedDevice opened(index, StoreTimeout);
    return opened && AskRecorder(index, "XE STORE").IsAccepted() ? TransferResult::Done : TransferResult::Failed;
}

TransferResult SendParts(int index, const QByteArray& setup, SetupPart part)
{
    const qsizetype base = setup.indexOf(BasePart);
    const qsizetype standard = setup.indexOf(StandardPart);
    const bool sendsBase = part != SetupPart::Standard;
    if (standard < 0 || (sendsBase && (base < 0 || base > standard)))
        return TransferResult::Failed;
    if (sendsBase) {
        const TransferResult result = SendBasePart(index, setup.mid(base + LineEnd, standard - base));
        if (result != TransferResult::Done || part == SetupPart::Base)
            return result;
    }
    return SendPart(index, setup.mid(standard + LineEnd) + "UD0\r\n", text::SendingStandardSetup, true);
}

/// Tells the user when the recorder takes no setup from this program.
bool MaySendSetup(const DriverCall& call)
{
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return false;
    const DXSettingsInfo& settings = DXDriver::SettingsOf(call.own);
    if (!settings.secureLogin && settings.administrator)
        return true;
    ServiceMessage(settings.secureLogin ? text::NoSetupsToSecureRecorders : text::AdministratorLoginNeeded);
    return false;
}

/// What runs; nothing when it has to go on.
std::optional<Flags<DXState>> AskToStopRecording(int index)
{
    std::optional<Flags<DXState>> running;
    if (const OpenedDevice opened(index); opened)
        running = DXReadStatus(index);
    if (running && running->Has(DXState::Recording) &&
        AskQuestion(text::ZelkMessage, text::RecordingMustStop) != REQ_CONFIRMED)
        return std::nullopt;
    return running;
}

} // namespace

DeviceStatus ReceiveDXSetup(const DriverCall& call)
{
    const QString path = ReceivedSetupPath();
    QByteArray setup;
    TransferResult result = DXExportSetup(call, setup);
    if (result == TransferResult::Done && !WriteWholeFile(path, setup))
        result = TransferResult::Failed;
    UnlockRemoteDevice(call.index);
    call.block.status = ToDeviceStatus(result);
    const bool secure = DXDriver::SettingsOf(call.own).secureLogin;
    AskDeviceSetupFileName(call.block, path, {.extension = MakerExtension(call.device.type, secure)});
    return call.block.status;
}

DeviceStatus DXGetSetupItems(const DriverCall& call)
{
    QByteArray setup;
    if (call.block.parameter != 0 && !call.device.lockedSetup.isEmpty())
        setup = ReadWholeFile(call.device.lockedSetup).value_or(QByteArray());
    else if (const TransferResult result = DXExportSetup(call, setup); result != TransferResult::Done)
        return ToDeviceStatus(result);
    const qsizetype first = setup.indexOf(FirstTag);
    if (first < 0)
        return DEV_STATUS_CONTINUE;
    call.own.setupItems.clear();
    // "ST01,Boiler   "
    TextCursor lines(QByteArrayView(setup).sliced(first + LineEnd));
    while (lines.StartsWith("ST")) {
        const QByteArray line = lines.TakeLine();
        QString tag = FromCodePage(line.mid(line.indexOf(',') + 1));
        while (tag.endsWith(' '))
            tag.chop(1);
        call.own.setupItems += tag;
    }
    return DEV_STATUS_CONTINUE;
}

DeviceStatus DXRestoreSetup(const DriverCall& call)
{
    if (IsDeviceInUse(call.index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    const QString path = SelectDeviceSetupFile(call.index, text::SendSetup, MakerPatterns(call.device.type));
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    call.block.fileName = path;
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content || !CheckDeviceSetupFile(path, call.device.type) || !MaySendSetup(call))
        return DEV_STATUS_EXCEPTION;
    const std::optional<Flags<DXState>> running = AskToStopRecording(call.index);
    if (!running)
        return DEV_STATUS_EXCEPTION;

    // A part may open the file.
    const QByteArray setup = "\r\n" + FindDeviceSetupData(*content).value_or(*content).toByteArray();
    const bool isDivided = setup.contains(BasePart) || setup.contains(StandardPart);
    const SetupPart part = isDivided ? AskSetupPart() : SetupPart::Complete;
    if (part == SetupPart::None)
        return DEV_STATUS_CANCELLED;
    const RestingRecorder resting(call, *running);
    if (!resting)
        return DEV_STATUS_EXCEPTION;
    return ToDeviceStatus(isDivided ? SendParts(call.index, setup, part)
                                    : SendSetupFileToDevice(path, call.index, {.agreed = true, .refresh = true}));
}

DeviceStatus DXEditSetup(const DriverCall& call)
{
    const DeviceType type = call.block.fileName.isEmpty() ? call.device.type : call.block.deviceType;
    const QString program = IsLargeDX(type) ? "DXADVConfigE.exe" : "DXConfigE.exe";
    return EditInMakerProgram(call, type,
                              {.path = JoinPath(Settings()->folders.dxSetupProgram, program),
                               .notFound = text::DXSetupProgramNotFound,
                               .extension = MakerExtension(type),
                               .patterns = MakerPatterns(type)});
}
