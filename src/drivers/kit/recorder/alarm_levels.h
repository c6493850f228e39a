#pragma once

// Bringing a recorder's alarm levels in line with a project's: each is read first, and sent only when it differs.

#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/commands/device_update_info.h"

/// Of a project's type. An instrument knows no "or overflow".
int PlainAlarmType(int alarmType);

/// What a family says and is told about one level. Its functions talk to the open device.
class AlarmLevelProtocol {
public:
    virtual ~AlarmLevelProtocol() = default;

    /// The answer to `DEV_CMD_SET_DEVICE_PARAMETERS`. It opens the device and leaves a status in every level that it
    /// could not set; after a silence all the rest have `DEV_STATUS_ERROR`.
    DeviceStatus SendAlarmLevels(const DriverCall& call);

protected:
    /// With the device open, before the first level and after the last. False: no level is sent, and `End` not called.
    virtual bool Begin(const DriverCall&) { return true; }
    virtual void End(const DriverCall&) {}

    /// Fills the level's `device...` fields and returns the decimals of its channel. Nothing for a level that the
    /// recorder does not have, or after `NoteFailure`.
    virtual std::optional<int> ReadLevel(const DriverCall& call, DeviceUpdateInfo& level) = 0;
    /// The recorder's name of the type of a level that is on, whose `alarmType` is 0 to 5.
    virtual QString TypeText(const DeviceUpdateInfo& level);
    /// The switch, the type and the limit in the channel's decimals.
    virtual bool IsHeldAlready(const DeviceUpdateInfo& level, int decimals);
    /// `rawLimit` is the limit without its decimal point.
    virtual RecorderReply SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit) = 0;
    /// The message for a refusal.
    virtual QString RefusalText(const RecorderReply& reply);

    /// From a channel's "SR" line, in capitals. Nothing for a range of an unknown kind.
    static std::optional<int> DecimalsOfUsualRange(const QByteArray& line);
    /// Nothing unless the field, counted from 0, is a number.
    static std::optional<int> DecimalsInField(const QByteArray& line, int field);

    /// Silence gives `DEV_STATUS_ERROR`, any other answer `DEV_STATUS_EXCEPTION` with its text.
    void NoteFailure(DeviceUpdateInfo& level, const RecorderReply& reply);

private:
    void UpdateLevel(const DriverCall& call, DeviceUpdateInfo& level);
};
