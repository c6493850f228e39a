#pragma once

// The record of one configured device. Its fields are grouped by who writes them. A `SharedValue` may be touched by any
// thread; the rest changes only while the device is not in use, or belongs to the thread that holds the device.

#include "common/shared_value.h"
#include "engine/devices/commands/device_command.h"
#include "engine/devices/io_lists/io_records.h"
#include "engine/devices/table/device_id.h"
#include "engine/devices/table/scan_record.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <vector>

class XNet;

enum class AutoRunMode : std::int32_t {
    Off = 0,    ///< Polled for the scans of its projects.
    Always = 1, ///< Polled in every pass.
    Interval = 2,
};

/// When a device is polled. The device dialogs copy it as a whole.
struct DeviceCommonSettings {
    AutoRunMode autoRunMode = AutoRunMode::Off;
    bool runsWithoutProject = false; ///< Prepared at program start rather than with a project.
    float autoRunInterval = 5.0f;    ///< Seconds.
    bool singleProject = false;      ///< Only one project at a time may use the device.
    /// Not 0: opened before and closed after every poll and output write. 1 is the user's choice, 2 a driver's.
    SharedValue<int> openOnDemand = 0;

    bool operator==(const DeviceCommonSettings&) const = default;
};

/// What lies between the network and the instrument.
enum class LinkProtocol : std::int32_t {
    Direct = 0,
    Rs232Converter = 1,
    Rs485Converter = 2, ///< Stations are selected by text.
};

/// What the device configuration file holds of a device, apart from its suspension and its driver's settings.
struct DeviceSettings {
    static constexpr int MaxCommentLength = 51;

    bool active = false; ///< Takes part in measurements.
    DeviceType type = NoDeviceType;
    int specifier = 0; ///< 1 to 500; tells devices of one type apart.
    int channels = 0;
    QString comment; ///< The user's label.
    QString serial;
    QString lockedSetup;         ///< The setup file that is sent and received without asking.
    bool trigger = false;        ///< New data trigger the projects that name it as trigger device.
    int digitalInputsSwitch = 0; ///< Of the OR1400 family.

    InterfaceType interfaceType = InterfaceType::COMPORT;
    int address = 0; ///< COM number, GPIB primary address or TCP port.
    QString netAddress = QStringLiteral("0.0.0.0");
    int secAddress = 0; ///< Station on a multi-drop line.
    int gpibBoard = 0;
    QString usbId;
    LinkProtocol protocol = LinkProtocol::Direct;
    QString sendOptions;      ///< Bytes sent before each command, in hexadecimal.
    int sendOptionsValue = 0; ///< Milliseconds of rest after each write.

    SharedValue<double> timeout = 1.0; ///< Seconds. Change it with `SetDeviceTimeout` while the device is open.
    int retries = 1;                   ///< Further attempts of a test, a poll or a reopen.
    int errorMode = 1;                 ///< The second retry limit of the drivers that have two.
    int errorOption4 = 0;
    int errorOption5 = 0;

    DeviceCommonSettings autoRun;

    DeviceId Id() const { return {type, specifier}; }
};

enum class SuspendMode : std::int32_t {
    NoChange = -1, ///< Only as the value of `suspend`.
    Running = 0,
    Suspended = 1, ///< Its channels have no value.
    Skipped = 2,   ///< The user's "no device access": its channels are marked as skipped.
};

/// Who uses the device.
struct DeviceUseState {
    SharedValue<bool> inUse = false;          ///< Prepared, and in a measurement.
    SharedValue<bool> inUseSecondary = false; ///< In the measurement of the service instance.
    SharedValue<int> serviceStatus = 0;       ///< Status word taken over from the service instance.

    SharedValue<SuspendMode> suspendAtStart = SuspendMode::Running; ///< The suspension in force.
    SharedValue<SuspendMode> suspend = SuspendMode::NoChange;       ///< Applied by the measurement between two polls.
    SharedValue<bool> autoSuspended = false; ///< By a project start that got no answer, not by the user.
    SharedValue<bool> suspensionReported = false;

    SharedValue<int> onlineSuspendCount = 0;    ///< `SuspendOnline` calls that keep the measurement off the device.
    SharedValue<int> borrowers = 0;             ///< Dialogues that opened it and have not closed it yet.
    SharedValue<bool> wanted = false;           ///< The measurement waits for it meanwhile.
    SharedValue<float> busyWaitTimeout = 30.0f; ///< How long `SuspendOnline` waits for a running poll.

    SharedValue<bool> releaseRequest = false; ///< Its measurement is to end, and it begins no poll by itself.
    SharedValue<bool> scanConnect = false;    ///< Named in the start-up key "#SCANCONNECT:".

    /// The suspension that is in force or about to be.
    SuspendMode EffectiveSuspendMode() const
    {
        const SuspendMode pending = suspend;
        return pending != SuspendMode::NoChange ? pending : suspendAtStart.load();
    }
};

enum class OpenState : std::int32_t {
    Closed = 0,
    Open = 1,
    Acquired = 2, ///< Held by `AcquireDevice`, or left closed by a project start.
    Blocked = 3,  ///< After a failed connection, until a reconnect or a forced open.
};

/// The connection. Times are those of the program clock unless said otherwise.
struct DeviceLinkState {
    SharedValue<OpenState> openState = OpenState::Closed;
    /// `openState` when `SuspendOnline` took the device. Unless `Closed`, only a forced close closes the port.
    SharedValue<OpenState> heldOpenState = OpenState::Closed;
    SharedValue<bool> busyMark = false; ///< `AcquireDevice` holds it.
    SharedValue<bool> selected = false; ///< It has its shared port for itself.
    SharedValue<double> selectTime = 0.0;
    SharedValue<double> closeTime = 0.0;
    double reopenGap = 0;    ///< Least seconds between a close and the next open.
    double closeDelay = 0;   ///< Seconds of rest before each close.
    int sendDelayBefore = 0; ///< Milliseconds of rest before each write.
    char terminatorAfterOpen = '\n';
    char terminator = '\n'; ///< Now set on the port.

    std::shared_ptr<XNet> netLink;  ///< Its own connection; see `GetDeviceNetConnection` for the one it uses.
    SharedValue<int> netOwner = -1; ///< The device whose `netLink` it uses.
    SharedValue<bool> ownsNetLink = true;

    // In precise seconds.
    /// When the connection was given up; 0 while it is up. Negative: close it and count from the absolute value.
    SharedValue<double> reconnectFailTime = 0.0;
    SharedValue<double> lastReconnectTime = 0.0;
    SharedValue<double> lastReconnectAttempt = 0.0;
    QByteArray reinitCommand; ///< Sent after a reconnect, which counts only when a reply comes.

    /// Not 0: the driver wants keep-alive commands, and this is the clock second of the last.
    SharedValue<std::int64_t> lastAccessTime = 0;
    /// Not 0 while a keep-alive exchange is under way, in the driver's own steps. The device is not polled meanwhile.
    SharedValue<int> requestBusy = 0;
    /// Detached from the measurement's care: no reconnects, no new keep-alive exchanges, no input reads.
    SharedValue<bool> keepAliveFlag = false;
    SharedValue<bool> connectPending = false; ///< A device that connects by itself has not done so yet.
    SharedValue<bool> serverLost = false;     ///< Its server has shut down; outputs are refused.
};

enum class PollState : std::int32_t {
    Unused = 0, ///< No measurement has taken the device yet.
    Ready = 1,
    Calling = 2,
    Answered = 3, ///< Until the next scan begins.
    Reopening = 5,
};

/// How a poll failed. The codes are those of the device messages.
enum class PollError : std::int32_t {
    NoReply = 0,
    IncompleteReply = 2,
    InvalidReply = 3
};

/// The exchange between the measurement thread and the driver. Plain fields belong to that thread.
struct DevicePollState {
    SharedValue<PollState> engineRunMark = PollState::Unused; ///< The poll state.
    SharedValue<bool> pollStart = false; ///< The busy flag: a poll or an output write is under way.
    /// Of the last poll: `CONTINUE` with data, `PENDING` without, `ERROR`, or `NOT_AVAILABLE` when skipped.
    SharedValue<DeviceStatus> lastStatus = DEV_STATUS_CONTINUE;

    // Set by the measurement thread at the start of each poll.
    int pollStep = 0;   ///< To 0; the further steps are the driver's.
    int retryCount = 0; ///< To 0.
    int secondRetryCount = 0;
    PollError errorDetail = PollError::NoReply;
    double callStart = 0;
    /// To the clock; drivers time their steps with it. Afterwards the time of the data, or of the next reopen.
    double requestTime = 0;
    double catchUpSpan = 0;                      ///< The seconds that the scans now due must cover.
    SharedValue<double> sampleInterval = 1000.0; ///< The shortest scan interval of the projects that use it.

    // Left by the driver.
    bool discardScan = false;
    int messageCode = 0; ///< Not 0: a message of this kind, with `messageText`, goes to the message log.
    QString messageText;
    SharedValue<bool> inputReadRequested = false; ///< Poll it, then have it read its digital inputs.
    SharedValue<bool> dataReady = false;          ///< A driver's own thread has a complete scan waiting.
    SharedValue<double> lastClockSetTime = 0.0;
    SharedValue<double> lastClockCheckTime = 0.0;

    // The measurement thread's own account.
    SharedValue<int> consecutiveErrors = 0;
    SharedValue<double> errorStart = 0.0;    ///< 0 outside a period of errors.
    SharedValue<double> firstDataTime = 0.0; ///< Since the start or the last period of errors; 0 before.
    SharedValue<bool> reported = false;      ///< Logged as not responding.
    double autoRunLastPoll = 0;
    SharedValue<bool> autoRunBusy = false; ///< Not polled while set. Cleared by `DEV_CMD_PREPARE_MEASUREMENT`.
    double outputWriteStart = 0;
    bool recoveryPending = false;
    double lastRecoveryTime = 0;
    // In precise seconds.
    double lastOutputError = 0;
    SharedValue<double> nextOutputReport = 0.0; ///< Until then, an output that is still refused is no news.
};

/// One channel as the instrument reports it.
struct DeviceChannelInfo {
    QString name; ///< The input name by which project channels refer to it.
    int kind = 0; ///< The driver's own.
    bool used = true;
    int decimals = 4;
    QString unit;
    QString description;
    float factor = 1.0f; ///< Divides the raw value.
    // A linear scaling; none while the raw limits are equal.
    float rawLow = 0;
    float rawHigh = 0;
    float scaledLow = 0;
    float scaledHigh = 0;
};

/// What the driver tells about the device.
struct DeviceDescription {
    QStringList channelNames;                   ///< Offered in the project configuration; known without the instrument.
    std::vector<DeviceChannelInfo> channelInfo; ///< The channel table, in the order of the scan record.
    QStringList setupItems;                     ///< Tag texts, one per channel; may be shorter.
    QString deviceInfoText;                     ///< The answer to `DEV_CMD_GET_DEVICE_INFO`.
    SharedValue<bool> deviceInfoRead = false;   ///< While set, the driver keeps its channel table.

    bool suspendSupported = false;
    bool testFree = false;            ///< Needs no communication test at the start of a project.
    bool remoteEditable = false;      ///< Its settings may be edited from the desktop while the service uses it.
    bool synchronisedRecords = false; ///< A project with this device alone takes its timing from the records.
    double settleTime = 0;            ///< Seconds from its preparation to its first data.
    int combiningDevice = -1;         ///< The device that builds a field image from this one's values.
};

enum class OutputState : std::int32_t {
    None = 0,
    Waiting = 1,
    Writing = 2, ///< The measurement thread holds the device for it, and does not poll it.
};

struct DeviceOutputs {
    SharedValue<OutputState> measurementHold = OutputState::None; ///< The output state.
    SharedValue<bool> outputsSent = false;  ///< Its digital outputs are to be restored when it recovers.
    SharedValue<bool> outputFailed = false; ///< The device has not answered since.
    int analogOutputCount = 0;
    // Guarded by the driver.
    std::deque<DeviceOutputInfo> digitalOutputs; ///< The queue of output jobs, analog ones too.
    std::vector<AnalogSentInfo> analogSent;
};

/// Downloads from the device's memory, for display.
struct DeviceGapState {
    SharedValue<int> gapCount = 0;
    SharedValue<bool> gapActive = false;
    SharedValue<double> firstGapTime = 0.0;
    SharedValue<int> downloadProgress = 0; ///< Percent; 0 while none runs.
};

/// Base of what a driver keeps for a device.
struct DriverData {
    virtual ~DriverData() = default;
};

struct DeviceInterfaceData : DeviceSettings,
                             DeviceUseState,
                             DeviceLinkState,
                             DevicePollState,
                             DeviceDescription,
                             DeviceScans,
                             DeviceOutputs,
                             DeviceGapState {
    /// Seconds; 0 when it is polled in every pass.
    double PollInterval() const
    {
        if (autoRun.autoRunMode == AutoRunMode::Off)
            return sampleInterval;
        return autoRun.autoRunMode == AutoRunMode::Interval ? autoRun.autoRunInterval : 0;
    }

    QString name; ///< The display name; see `FormatDeviceName`.
    int driverIndex = 0;
    std::unique_ptr<DriverData> driverSettings; ///< From the "#LOCAL:" section.
    std::vector<std::uint8_t> scanBuffer;       ///< For raw replies.
    std::unique_ptr<DriverData> driverRuntime;  ///< Buffers, libraries and state of a measurement.
    /// The "#LOCAL:" section that no driver took, kept so that a save writes it back.
    std::optional<QByteArray> unreadLocalConfig;
};
