#pragma once

// The switching states of the digital outputs. An output is wanted on when it was requested by name or a running
// project wants it; `SetDigitalOutputs` brings the devices into line. Any thread.

#include "common/flags.h"
#include "engine/devices/io_lists/io_records.h"
#include "engine/devices/table/device_table.h"

#include <functional>

class CProject;

/// Finds the output without regard to case and notes the wish; nothing is sent yet. With `force` the next
/// `SetDigitalOutputs` sends it even when it is unchanged or its device is not in use. False for an unknown name.
bool SetDigitalOutputByName(const QString& name, bool on, bool force = false);
/// The same by index in the digital output list.
bool RequestDigitalOutput(int listIndex, bool on, bool force = false);
/// The next `SetDigitalOutputs` sends the output even when its state is unchanged. Nothing for an unknown index.
void ForceDigitalOutput(int listIndex);
/// The same for an output of a running device that this run of the program has not switched yet, so that an earlier one
/// may have left it on. False for any other.
bool RenewUnknownDigitalOutput(const QString& name);
/// The same for those of the device that this run of the program has left on. It may have been off since. False when
/// there are none.
bool RenewDigitalOutputsLeftOn(int deviceIndex);
/// Withdraws all wishes made by name or index. The next `SetDigitalOutputs` switches off also what this run of the
/// program has left on at devices that are no longer in use.
void ClearRequestedDigitalOutputs();

/// The state last switched; for a remote view, the state on its server. False for an unknown name.
bool IsDigitalOutputSet(const QString& name, const CProject* project = nullptr);
/// The states last switched, in list order.
BitBuffer DigitalOutputStates();

enum class OutputBlocking : std::uint32_t {
    Always = 0x1,
    AfterReconnect = 0x2,
};

/// Holds an output back. False for an unknown name.
bool SetDigitalOutputBlocking(const QString& name, Flags<OutputBlocking> mode);

enum class OutputUpdate {
    Changes = 0,
    All = 1,
    AfterReconnect = 2
};

/// Sends the wanted states, in one command per device. `AllDevices` means all that are in use.
void SetDigitalOutputs(int device = AllDevices, OutputUpdate mode = OutputUpdate::Changes);
/// Sends `DEV_CMD_SET_DIGITAL_OUTPUTS` to the device of the group's first output.
void SendDeviceDigitalOutputs(const DigitalOutputGroup& group);

/// For `UpdateDigitalOutputList`: rebuilds the list between two updates and fits the states to it. Without
/// `keepPlaces` it begins anew, and only what was really switched on counts.
void RebuildDigitalOutputStates(bool keepPlaces, const std::function<void()>& rebuildList);
