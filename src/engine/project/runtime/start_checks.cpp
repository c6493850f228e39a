#include "engine/project/runtime/start_checks.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/waits.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/project/file/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/device_preparation.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/messages/messages.h"
#include "platform/stop_signal.h"

#include <algorithm>

namespace {

constexpr int ReconnectAttempts = 5;
constexpr int ReconnectPauseMilliseconds = 1000;
constexpr double LeastEndWaitSeconds = 5;
constexpr double LeastOutputWaitSeconds = 0.5;
constexpr double LongestStopSeconds = 10;

std::vector<const CProject*> claimants;

/// One run of `ResolveProjectDevices`.
class DeviceResolution {
public:
    explicit DeviceResolution(StartOptions options) : m_options(options), m_quiet(options.Has(StartOption::Silent)) {}

    bool CheckDevice(int index, DeviceId id)
    {
        WriteTrace({}, "PM10");
        if (!IsConfiguredDevice(index) || !GetDevice(index).active) {
            if (!m_quiet)
                ShowMessage(text::ZelkMessage, MissingText(id));
            NoteStartError(MissingText(id));
            return false;
        }
        WriteTrace({}, "PM11");
        if (IsDeviceSuspended(index) && !GetDevice(index).suspensionReported)
            NoteSuspended(index);
        WriteTrace({}, "PM12");
        return true;
    }

    StartResult AcceptSuspendedDevices() const
    {
        if (m_suspended.isEmpty())
            return StartResult::Started;
        if (!m_quiet)
            return Connected<StartDialogs>().ConfirmSuspendedDevices(m_suspended) ? StartResult::Started
                                                                                  : StartResult::Cancelled;
        for (const QString& name : m_suspended)
            AddMessageLogEntry(name, SuspendedDeviceNote);
        return m_options.Has(StartOption::RemoteRequest) ? StartResult::SuspendedDevices : StartResult::Started;
    }

    bool ResolveChannel(Channel& channel) const
    {
        WriteTrace({}, "PM14");
        if (channel.IsMath())
            return true;
        const DeviceId id = DeviceOf(channel);
        const int index = FindDevice(id.type, id.specifier);
        if (index == NoDevice) {
            if (!m_quiet)
                ServiceMessageText(MissingText(id));
            NoteStartError(MissingText(id));
            return false;
        }
        channel.run.deviceIndex = index;
        WriteTrace({}, "PM15");
        return true;
    }

private:
    static QString MissingText(DeviceId id)
    {
        return Format(text::InstrumentNotActive, GetDeviceTypeName(id.type), id.specifier);
    }

    void NoteSuspended(int index)
    {
        if (m_options.Has(StartOption::LogSuspended)) {
            AddDeviceMessage(MessageKind::DeviceSuspended, {}, index);
        } else {
            m_suspended.append(DeviceListLine(index));
            if (TheStartState().confirmSuspendedDevices)
                m_quiet = false;
        }
        if (m_options.Has(StartOption::MarkSuspended))
            GetDevice(index).suspensionReported = true;
    }

    StartOptions m_options;
    bool m_quiet;
    QStringList m_suspended;
};

void ReportInvalidData(const Text& message, bool quiet)
{
    if (!quiet) {
        ShowMessage(text::ZelkServiceMessage, message);
        const auto isToGoOn = [] {
            return ShowRequestDialog(text::ZelkMessage, LoadResourceText(text::Continue) + '?', text::Yes, text::No,
                                     {.style = RequestStyle::NoCancel}) != REQ_NO;
        };
        if (TheStartState().startingSeveral && !isToGoOn())
            TheStartState().autostartAnswer = AutostartAnswer::Refused;
    }
    NoteStartError(LoadResourceText(message));
}

bool Reconnect(int index)
{
    for (int attempt = 0; attempt < ReconnectAttempts; ++attempt) {
        if (ReconnectDevice(index) == OpenResult::Ok)
            return true;
        SleepMilliseconds(ReconnectPauseMilliseconds);
    }
    return false;
}

/// Lets the measurement thread finish the outputs, the poll and the keep-alive exchange that are under way. The last
/// two have their time from `start` on: behind a gateway that is gone, each device would wait for all before it.
void WaitUntilDeviceRests(DeviceInterfaceData& device, double start)
{
    // A poll that waits for a file has nothing to finish.
    const auto isNotPolled = [&] {
        return device.engineRunMark != PollState::Calling || device.type == DeviceType::FILEDRV;
    };
    if (device.autoRun.autoRunMode != AutoRunMode::Off) {
        device.autoRunBusy = true;
        WaitUntil(isNotPolled, LimitEndWait(LeastEndWaitSeconds));
    }
    // The end of the program writes the outputs once more, and not between those of the others on the line.
    const bool isLeft = platform::IsStopRequested() && device.errorStart != 0;
    const double timeout = isLeft ? 0 : std::max(device.timeout.load(), LeastEndWaitSeconds);
    WaitUntil([&] { return device.measurementHold == OutputState::None; },
              std::max(LimitEndWait(timeout), LeastOutputWaitSeconds));
    const auto timeLeft = [&] { return LimitEndWait(start + timeout - GetPerformanceSeconds()); };
    WaitUntil(isNotPolled, timeLeft());
    WaitUntil([&] { return device.requestBusy == 0; }, timeLeft());

    const MeasurementPause pause;
    DropOutputJobs(device);
    device.engineRunMark = PollState::Unused;
    device.requestBusy = 0;
    // From here on no pass sends it anything, not even a keep-alive or the time.
    device.inUse = false;
}

void ReturnToLocalOperation(int index, double start)
{
    DeviceInterfaceData& device = GetDevice(index);
    // A device whose connection has broken is still in use, and must be prepared anew by the next start.
    if (device.openState == OpenState::Open || device.inUse) {
        WaitUntilDeviceRests(device, start);
        // One that is silent can take seconds for the coils that are written at the stop.
        if (platform::IsStopRequested())
            platform::AskForStopTime();
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        device.inUseSecondary = false;
    }
    device.engineRunMark = PollState::Unused;
    device.openState = OpenState::Closed;
    device.heldOpenState = OpenState::Closed;
}

/// By device index: whether a project other than this one scans the device, or has a claim to it.
std::vector<bool> DevicesOfOtherProjects(const CProject& project)
{
    std::vector<bool> used(MaxDevices);
    const QString path = project.files.path;
    const auto markDevicesOf = [&](const CProject& other) {
        if (&other == &project || other.files.path.Get() == path)
            return;
        for (const int index : ScanDeviceIndexes(other))
            used[index] = true;
    };
    for (const std::shared_ptr<CProject>& other : Connected<MeasurementControl>().RunningProjects())
        markDevicesOf(*other);
    for (const CProject* other : claimants)
        markDevicesOf(*other);
    return used;
}

} // namespace

StartState& TheStartState()
{
    static StartState state;
    return state;
}

StartResult ResolveProjectDevices(CProject& project, StartOptions options, std::span<const int> devices)
{
    DeviceResolution resolution(options);
    for (const int index : devices) {
        WriteTrace({}, "PM9");
        if (!resolution.CheckDevice(index, GetDevice(index).Id()))
            return StartResult::Failed;
    }
    if (devices.empty()) {
        for (ScanDeviceEntry& entry : project.scanDevices) {
            WriteTrace({}, "PM9");
            if (entry.deviceType == DeviceType::MathSave)
                continue;
            entry.deviceIndex = FindDevice(entry.deviceType, entry.specifier);
            if (!resolution.CheckDevice(entry.deviceIndex, {entry.deviceType, entry.specifier}))
                return StartResult::Failed;
        }
    }
    if (const StartResult accepted = resolution.AcceptSuspendedDevices(); accepted != StartResult::Started)
        return accepted;

    WriteTrace({}, "PM13");
    for (Channel& channel : project.channels) {
        if (!resolution.ResolveChannel(channel))
            return StartResult::Failed;
    }
    return StartResult::Started;
}

InvalidData TestInvalidData(CProject& project, Flags<DataTest> tests)
{
    if (tests.Has(DataTest::RecordedData) && !project.HasRecordedData()) {
        ReportInvalidData(text::ProjectIsEmpty, tests.Has(DataTest::Quiet));
        return InvalidData::ProjectEmpty;
    }
    if (tests.Has(DataTest::Math) && project.run.condition.Has(ProjectState::MathNotReady)) {
        ReportInvalidData(text::MathNotInitialized, tests.Has(DataTest::Quiet));
        return InvalidData::MathNotReady;
    }
    return InvalidData::None;
}

StartResult StartAddedDevices(CProject& configuration, const CProject& previous)
{
    configuration.run.kind = previous.run.kind;
    InitScanDevices(configuration);
    const std::vector<int> added =
        previous.IsMeasuring() ? ScanDevicesMissingIn(previous, configuration) : std::vector<int>();
    if (added.empty())
        return StartResult::Started;

    if (const StartResult result = ResolveProjectDevices(configuration, StartOption::Silent, added);
        result != StartResult::Started)
        return result;
    if (!Connected<MeasurementControl>().TestProjectDevices(configuration, added))
        return StartResult::Refused;

    std::vector<int> started;
    for (const int index : added) {
        if (GetDevice(index).openState == OpenState::Open || IsDeviceSuspended(index))
            continue;
        started.push_back(index);
        if (!CheckDeviceChannels(configuration, index) || !PrepareDevices(configuration, index)) {
            EndDeviceMeasurement(configuration, started);
            return StartResult::Refused;
        }
    }
    // Only now that all can be used may the configuration reach the project file.
    for (const int index : started)
        DeviceChannelCheck(configuration, index, index == started.back());
    for (const int index : added) {
        if (!IsDeviceSuspended(index) && GetDevice(index).engineRunMark == PollState::Unused)
            GetDevice(index).engineRunMark = PollState::Ready;
    }
    return StartResult::Started;
}

void ReconnectDevices(CProject& project, bool quiet)
{
    const WaitCursor cursor;
    for (const int index : ScanDeviceIndexes(project)) {
        if (GetDevice(index).openState != OpenState::Open || IsDeviceSuspended(index))
            continue;
        if (!CheckDeviceCommunication(index) && !Reconnect(index) && !quiet) {
            ServiceMessageText(Format("%s: %s", text::DeviceNotReady, GetDevice(index).name));
            return;
        }
    }
}

QString DeviceListLine(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return device.comment.isEmpty() ? device.name : Format("%s (%s)", device.name, device.comment);
}

double LimitEndWait(double seconds)
{
    if (!platform::IsStopRequested())
        return seconds;
    static const double end = GetPerformanceSeconds() + LongestStopSeconds;
    return std::min(seconds, end - GetPerformanceSeconds());
}

void EndDeviceMeasurement(CProject& project, std::span<const int> devices)
{
    const std::vector<bool> usedByOthers = DevicesOfOtherProjects(project);
    std::vector<int> ended = devices.empty() ? ScanDeviceIndexes(project) : std::vector(devices.begin(), devices.end());
    // Those that are away are left at once then, and free their line for the others.
    if (platform::IsStopRequested())
        std::ranges::stable_partition(ended, [](int index) { return GetDevice(index).errorStart != 0; });
    const double start = GetPerformanceSeconds();
    for (const int index : ended) {
        if (IsConfiguredDevice(index) && !usedByOthers[index] && !GetDevice(index).autoRun.runsWithoutProject)
            ReturnToLocalOperation(index, start);
    }
}

DeviceClaim::DeviceClaim(const CProject& project) : m_project(&project)
{
    claimants.push_back(m_project);
}

DeviceClaim::~DeviceClaim()
{
    std::erase(claimants, m_project);
}

std::vector<int> ScanDevicesMissingIn(const CProject& project, const CProject& other)
{
    std::vector<int> missing = ScanDeviceIndexes(other);
    std::erase_if(missing, [&](int index) { return GetScanDeviceSlot(project, index) >= 0; });
    return missing;
}
