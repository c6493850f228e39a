#pragma once

#include "drivers/dx/dx_models.h"
#include "drivers/kit/local_lines.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_types.h"

#include <array>

enum class DXOption : unsigned {
    AcknowledgeOnRecorder = 0x1,  ///< An alarm acknowledged in the program is acknowledged there too.
    SetClockWhileRecording = 0x2, ///< Of a P model, whose recording is then stopped and started again.
};

enum class CommInputUse {
    None = 0,
    DigitalOutput = 1,
    AnalogOutput = 2
};

/// What a recorder is equipped with, as the user says or as it tells itself.
struct DXConfiguration {
    DeviceType model = DeviceType::DX100;
    int analogCount = 2;
    int mathCount = 0;
    int loopCount = 0;    ///< Control loops; each has three channels.
    int extLoopCount = 0; ///< The same, of external controllers.
    int extChannelCount = 0;

    int EntryCount() const { return analogCount + extChannelCount + mathCount + 3 * (loopCount + extLoopCount); }
};

/// The driver's own settings of one device.
struct DXSettingsInfo : DriverData, DXConfiguration {
    static constexpr int MostCommInputs = 60;

    explicit DXSettingsInfo(DeviceType type = DeviceType::DX100) : commInputCount(DXCommInputCount(type))
    {
        model = type;
    }

    QString userName;
    QString userId; ///< Only recorders with a secure login ask for it.
    QString password;
    int commInputCount;
    std::array<CommInputUse, MostCommInputs> commInputUse = {};
    Flags<DXOption> options;

    // What the last login and the last test have shown.
    SharedValue<bool> administrator = false;
    SharedValue<bool> secureLogin = false;
    int refusedLogins = 0;                ///< In a row.
    Flags<RecorderState> stoppedForClock; ///< What is to be started again.

    /// For a recorder of the `model` that it has.
    void Read(LocalLinesReader& lines);
    void Write(LocalLinesWriter& lines) const;
};
