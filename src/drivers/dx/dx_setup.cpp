#include "drivers/dx/dx_setup.h"

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "drivers/dx/dx_driver.h"
#include "drivers/dx/dx_identification.h"
#include "drivers/dx/dx_link.h"
#include "drivers/dx/texts.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/recorder_setups.h"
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

constexpr double SendTimeout = 10;
constexpr int StopChecks = 31;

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

/// Has the recorder rest while it lives, and the measurement keep away.
class RestingRecorder {
public:
    RestingRecorder(const DriverCall& call, Flags<RecorderState> running) : m_call(call), m_running(running)
    {
        SuspendOnline(call.index);
        const OpenedDevice opened(call.index, SendTimeout);
        if (!opened)
            return;
        AskRecorder(call.index, "PS1");
        AskRecorder(call.index, "TL1");
        m_rests = AwaitDXStateEnd(call.index, RecorderState::Recording, StopChecks);
    }

    ~RestingRecorder()
    {
        if (m_running.HasAny({RecorderState::Recording, RecorderState::Computing})) {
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
    const Flags<RecorderState> m_running;
    bool m_rests = false;
};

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

DeviceStatus ReportNotReady()
{
    ServiceMessage(text::DeviceNotReady);
    return DEV_STATUS_EXCEPTION;
}

} // namespace

DeviceStatus ReceiveDXSetup(const DriverCall& call)
{
    const bool secure = DXDriver::SettingsOf(call.own).secureLogin;
    return ExportRecorderSetup(call, DXLastChannelName(call.device), MakerExtension(call.device.type, secure));
}

DeviceStatus DXGetSetupItems(const DriverCall& call)
{
    QByteArray setup;
    if (call.block.parameter != 0 && !call.device.lockedSetup.isEmpty())
        setup = ReadWholeFile(call.device.lockedSetup).value_or(QByteArray());
    else if (const TransferResult result = ReceiveRecorderSetup(call.index, DXLastChannelName(call.device), setup);
             result != TransferResult::Done)
        return ToDeviceStatus(result);
    if (const std::optional<QStringList> tags = FindSetupTags(setup))
        call.own.setupItems = *tags;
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
    std::optional<Flags<RecorderState>> running;
    if (const OpenedDevice opened(call.index); opened)
        running = ReadRecorderState(call.index);
    if (!running)
        return ReportNotReady();
    if (running->Has(RecorderState::Recording) &&
        AskQuestion(text::ZelkMessage, text::RecordingMustStop) != REQ_CONFIRMED)
        return DEV_STATUS_EXCEPTION;

    const QByteArray setup = RecorderSetupOf(*content);
    const bool isDivided = IsDividedSetup(setup);
    const std::optional<SetupPart> part = isDivided ? AskPartOfSetup(setup, path) : SetupPart::Complete;
    if (part.value_or(SetupPart::None) == SetupPart::None)
        return part ? DEV_STATUS_CANCELLED : DEV_STATUS_EXCEPTION;
    TransferResult result = TransferResult::Failed;
    {
        const RestingRecorder resting(call, *running);
        if (!resting)
            return ReportNotReady();
        // The recorder refuses the settings of equipment that it lacks.
        result = isDivided
                     ? SendSetupParts(call.index, setup, *part, {.acceptedReplies = {"E1 398"}, .displayName = path})
                     : SendSetupFileToDevice(path, call.index, {.agreed = true, .refresh = true});
    }
    // It may change the units. Behind a standard part this is done already.
    if (result == TransferResult::Done && part == SetupPart::Base)
        QueryDeviceInfo(call.index);
    return ToDeviceStatus(result);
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
