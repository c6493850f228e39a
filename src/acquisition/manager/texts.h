#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text UnfitDataFormats{
    1405, "The project contains data formats, which are not intended to be used for data acquisition."};
inline constexpr Text ProjectWillBeConverted{1862, "This project with version %1.1f will be converted to version "
                                                   "%1.1f.\nIt cannot be read anymore by previous ZELK versions!!!"};
inline constexpr Text TriggerDeviceNotFound{2914, "Trigger device not found in any project channel"};
inline constexpr Text StartTry{3036, "TRY"};
inline constexpr Text OnlyStartedByBatchManager{3070, "This project can only be started by the batchmanager!"};
inline constexpr Text NoDeviceFound{3105, "No device found"};
inline constexpr Text DeviceInOtherProject{3512, "%s: Device is already in data acquisition by another project!"};
inline constexpr Text Smartquit{3624, "Smartquit"};
inline constexpr Text LoadingProjectList{3794, "Loading project list..."};
inline constexpr Text StartingProjectList{4036, "Starting project list..."};
} // namespace text
