#pragma once

#include "engine/project/import/device_file_scaling.h"

class LocalLinesReader;
class LocalLinesWriter;

/// Stored settings of an analog input. Nothing here acts on all but its number.
struct GLBaseChannelInfo {
    int number = 1;
    int settingA = 1;
    int settingB = 0;
    int settingC = 4;
    int settingD = 0;
    int settingE = 4;
};

struct GLDeviceInfo : ScaledDeviceSettings {
    static constexpr int MostInputs = 1000;

    int inputCount = 10; ///< "CH1" and on.
    int sensorCount = 0; ///< "GS1" and on.
    int wirelessCount = 0;
    bool lockKeyboard = false; ///< During a measurement.
    std::vector<GLBaseChannelInfo> channels;
    std::vector<DeviceScalingInfo> scalings; ///< The user's, of the analog inputs. Only a GL100 applies them.

    int ChannelCount() const { return inputCount + sensorCount + wirelessCount; }
    /// "1", "GS1", "WL2-3": how projects know the channel at that position.
    QString ChannelName(int position) const;
    /// The same in the logger's commands: "CH1".
    QByteArray CommandName(int position) const;
    /// Gives every analog input a scaling, and names them.
    void FitScalings();
    std::vector<DeviceScalingInfo> ChannelScalings() const override { return scalings; }

    void Read(LocalLinesReader& reader);
    void Write(LocalLinesWriter& writer) const;
};
