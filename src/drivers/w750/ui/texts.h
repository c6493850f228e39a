#pragma once

#include "drivers/kit/texts.h"
#include "drivers/kit/ui/texts.h"
#include "drivers/w750/qorn/texts.h"
#include "drivers/w750/setup/texts.h"
#include "workbench/texts.h"

namespace text {
inline constexpr Text TopicW750{3403, "I_O_system_750"};

// The device dialog
inline constexpr Text W750ChannelNamesColumn{3097, "Channel names"};
inline constexpr Text W750Variant{3148, "Variant"};
inline constexpr Text W750Current1A{3149, "1A"};
inline constexpr Text W750Current5A{3150, "5A"};
inline constexpr Text W750StandardCounter{3203, "STD"};
inline constexpr Text W750Counter001{3204, "001"};
inline constexpr Text W750Counter003{3205, "003"};
inline constexpr Text W750Counter005{3206, "005"};
inline constexpr Text W750ModulesUnreadable{
    3218, "Unable to read module configuration.\nPossibly this function is not supported by the device!"};
inline constexpr Text W750OutputMarkers{3280, "Marker output type settings"};
inline constexpr Text W750ModuleNotIdentified{
    3309, "At least one clamp is directed to the controller program and cannot be identified in detail. Please check "
          "settings in column <Variant>"};
inline constexpr Text W750ResetWarning{3353,
                                       "!! Warning !! This will reset the device and interrupt current actions!!"};

// What changed, for the audit trail
inline constexpr Text QornBackupChanged{
    3514, "QORN Auto-Backup: Active %s(%s), Sampling %gs(%gs), File size %dh(%dh), Low mem %d(%d)"};
inline constexpr Text QornUploadChanged{3515, "QORN Ftp upload: Active %s(%s), Server %s(%s), Port %d(%d), Dir %s(%s)"};
inline constexpr Text QornUploadLoginChanged{3516, "QORN Ftp upload login or password changed!"};
inline constexpr Text W750FtpLoginChanged{3517, "FTP download login/password/port changed! Port %d(%d)"};
inline constexpr Text QornProgramChanged{3518, "QORN Use setup %s(%s), Use math %s(%s), PLC file  %s(%s)"};
inline constexpr Text QornPasswordSettingChanged{3519, "QORN password changed!"};
inline constexpr Text W750ScalingChanged{
    3524, "User scaling for channel %d changed: X1 %g(%g), Y1 %g(%g), X2 %g(%g), Y2 %g(%g)"};

// The QORN dialog
inline constexpr Text QornVersion{1382, "Version"};
inline constexpr Text QornSend{1721, "Send"};
inline constexpr Text QornOldPassword{3263, "Old password!!!"};
inline constexpr Text QornNewPassword{3264, "New password"};
inline constexpr Text QornStopBackupQuestion{3266, "Do you really want to stop backup saving on SD card???"};
inline constexpr Text QornPasswordSet{3267, "New QORN password set in controller and ZELK."};
inline constexpr Text QornNotFound{3269, "QORN system not found!"};
inline constexpr Text QornFileSize{3323, "File size"};
inline constexpr Text QornMarkers{3324, "Markers"};
inline constexpr Text QornRotating{3325, "Rotating"};
inline constexpr Text QornBackupStarted{3520, "QORN backup started"};
inline constexpr Text QornBackupStopped{3521, "QORN backup stopped"};
inline constexpr Text QornPasswordChanged{3523, "QORN password changed!"};
} // namespace text
