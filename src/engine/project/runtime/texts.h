#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text ProjectIsEmpty{1322, "Project is empty!"};
inline constexpr Text Yes{1369, "Yes"};
inline constexpr Text No{1370, "No"};
inline constexpr Text TransmittingDeviceInformation{1395, "Transmitting device and channel information..."};
inline constexpr Text InstrumentNotActive{
    1409, "The instrument %s-%d of the project can not be found in the device manager as an active instrument!"};
inline constexpr Text ChannelNotSupported{
    1451, "The project channel %d is not supported by the instrument!\nPlease check the device configuration!"};
inline constexpr Text AnalogOutputNotFound{
    2503, "Channel %d: Analog output not found--> %s\nPlease check device configuration!"};
inline constexpr Text PreparingDevice{2740, "Preparing device..."};
inline constexpr Text SettingSetupParameters{2835, "Setting setup parameters"};
inline constexpr Text DeviceAlarmValueChanged{
    2838, "%s, Channel, %s Alarm level %d : %s (%s), Type: %s (%s), Value :%s (%s)"};
inline constexpr Text DeviceSettingsIncompatible{
    2916, "Device settings have been changed and are not compatable to already saved data! A measurement with this "
          "project is not possible."};
inline constexpr Text MathNotInitialized{3359, "Mathematical functions could not be initialized!"};
inline constexpr Text DeviceAlarmSwitched{3547, "%s, Channel, %s Alarm level %d : %s (%s)"};
inline constexpr Text DeviceAlarmDelayChanged{3846, "%s, Channel, %s Alarm level %d : Delay: %s (%s), Hyst: %s (%s)"};
} // namespace text
