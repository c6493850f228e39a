#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text UnfitDataFormats{
    1405, "The project contains data formats, which are not intended to be used for data acquisition."};
inline constexpr Text TriggerDeviceNotFound{2914, "Trigger device not found in any project channel"};
inline constexpr Text StartTry{3036, "TRY"};
inline constexpr Text OnlyStartedByBatchManager{3070, "This project can only be started by the batchmanager!"};
inline constexpr Text NoDeviceFound{3105, "No device found"};
inline constexpr Text DeviceInOtherProject{3512, "%s: Device is already in data acquisition by another project!"};
inline constexpr Text Smartquit{3624, "Smartquit"};
inline constexpr Text LoadingProjectList{3794, "Loading project list..."};
inline constexpr Text StartingProjectList{4036, "Starting project list..."};
inline constexpr Text SummaryTimeControl{1661, "Time control"};
inline constexpr Text SummaryExternalControl{1566, "External control"};
inline constexpr Text SummaryDynamicAlarmFile{1820, "DAF"};
inline constexpr Text SummaryDataReduction{1662, "Data reduction"};
inline constexpr Text SummaryBatchFile{2543, "Batch file"};
inline constexpr Text SummaryPrintout{2544, "Automatic printout"};
inline constexpr Text SummaryProcessMonitoring{2768, "P-Monitoring"};
inline constexpr Text SummaryAutoExport{2834, "Autoexport"};
inline constexpr Text PauseSeveralQuestion{2304, "Select data acquisition status for all selected project"};
inline constexpr Text PauseSeveralButton{2305, "Pause"};
inline constexpr Text ManagerStartFailed{3598, "Project <%s> couldn`t be started."};
inline constexpr Text StopSelectedQuestion{1927, "Remove all selected projects ?"};
inline constexpr Text StopAllQuestion{1523,
                                      "This will stop and remove ALL projects from the data acquisition manager!"};
} // namespace text
