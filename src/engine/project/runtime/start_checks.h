#pragma once

// What is checked and done for a project's devices around the start and the end of a measurement. A failure leaves its
// reason in `LastDeviceError`. GUI thread.

#include "common/flags.h"
#include "engine/project/runtime/start_options.h"

#include <QStringList>

#include <span>
#include <vector>

class CProject;

/// The one question of a start that is no plain request: `Connected<StartDialogs>()`.
class StartDialogs {
public:
    virtual ~StartDialogs() = default;

    /// The "Device information" dialog, with the names of the suspended devices. True: continue anyway.
    virtual bool ConfirmSuspendedDevices(const QStringList& /*devices*/) { return false; }
};

/// How the dialogs of a start list a device: its name, and its comment in parentheses.
QString DeviceListLine(int index);

/// Shared by all that start projects by themselves, the batch manager too. Once refused, none of them goes on.
enum class AutostartAnswer {
    NotAsked = -1,
    Confirmed = 0,
    Refused = 1,
};

/// The number of the entries of `GetMessageLog` in which a silent start names its suspended devices.
inline constexpr int SuspendedDeviceNote = 1;

/// What the starts of one run of the program share.
struct StartState {
    AutostartAnswer autostartAnswer = AutostartAnswer::NotAsked;
    bool startingSeveral = false;         ///< a list is being started: after an invalid project, ask whether to go on
    bool confirmSuspendedDevices = false; ///< even a silent start asks about suspended devices
};
StartState& TheStartState();

/// Finds the project's scan devices, or checks the given ones, and the devices of all channels in the device table.
/// `Started`, `Failed` when one is missing or inactive, or because of suspended ones `Cancelled` by the user, or
/// `SuspendedDevices` for a remote caller, who has yet to be asked.
StartResult ResolveProjectDevices(CProject& project, StartOptions options = {}, std::span<const int> devices = {});

enum class DataTest : unsigned {
    RecordedData = 0x1,
    Math = 0x2,
    Quiet = 0x8000,
};

enum class InvalidData {
    None = 0,
    ProjectEmpty = 1,
    MathNotReady = 2,
};

/// The first of the chosen tests that fails; unless quiet, the user is told.
InvalidData TestInvalidData(CProject& project, Flags<DataTest> tests);

/// Before a configuration replaces that of the running project `previous`: tests and prepares the devices that it
/// adds. `Started` also when there are none.
StartResult StartAddedDevices(CProject& configuration, const CProject& previous);

/// Tries to bring back the open devices that do not answer.
void ReconnectDevices(CProject& project, bool quiet);

/// How long the end of a measurement may wait for a scan or a device. When the program is stopped, all measurements
/// share ten seconds, since the system kills a service that has not ended after half a minute.
double LimitEndWait(double seconds);
/// Returns the project's scan devices, or the given ones, to local operation unless another running project uses them.
void EndDeviceMeasurement(CProject& project, std::span<const int> devices = {});

/// While it lives, the end of other projects leaves the project's scan devices in the measurement, as if it was running
/// with them already: windows and clients are served while a measurement starts, and while a user types a comment.
class DeviceClaim {
public:
    explicit DeviceClaim(const CProject& project);
    DeviceClaim(const DeviceClaim&) = delete;
    DeviceClaim& operator=(const DeviceClaim&) = delete;
    ~DeviceClaim();

private:
    const CProject* m_project;
};

/// The scan devices of `other` that the project does not have.
std::vector<int> ScanDevicesMissingIn(const CProject& project, const CProject& other);
