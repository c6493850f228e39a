#pragma once

#include "workbench/texts.h"

namespace text {
inline constexpr Text ExportCaption{1325, "Export..."};
inline constexpr Text GridCompany{1326, "Company"};
inline constexpr Text GridOperator{1328, "Operator"};
inline constexpr Text EndTime{1399, "End time"};
inline constexpr Text LimitFiles{1609, "Limit files (*.xll)"};
inline constexpr Text ExportLimitsTitle{1610, "Export limit exceedings"};
inline constexpr Text NoLimitExceedings{1611, "No limit exceedings found!"};
inline constexpr Text BatchName{1915, "Batch name"};
inline constexpr Text Automation{1925, "Automation"};
inline constexpr Text SettingsExport{2005, "Export"};
inline constexpr Text GridZeroCorrection{2499, "Reference m."};
inline constexpr Text ZeroOffsetType{2534, "ZM Offset type/Computation"};
inline constexpr Text BatchDirectory{2566, "Directory"};
inline constexpr Text EventProjectOpened{2634, "Project opened"};
inline constexpr Text EventProjectClosed{2635, "Project closed"};
inline constexpr Text EventStartMeasurement{2636, "Start measurement"};
inline constexpr Text EventStopMeasurement{2637, "Stop measurement"};
inline constexpr Text EventEachScan{2638, "Each scan"};
inline constexpr Text EventAutoFileCompleted{2639, "Autofile completed"};
inline constexpr Text EventScheduler{2640, "Scheduler"};
inline constexpr Text EventNewProject{2641, "New project created"};
inline constexpr Text EventDaqPreparation{2642, "Daq preparation"};
inline constexpr Text EnterCallInterval{2643, "Enter script call interval (1=every scan)"};
inline constexpr Text CallInterval{2644, "Call interval: %d scan(s)"};
inline constexpr Text EventStatusWindow{2655, "Status window event"};
inline constexpr Text ScriptTypeColumn{2696, "Script type"};
inline constexpr Text ScriptPathColumn{2697, "Script path"};
inline constexpr Text ScriptOptionsColumn{2698, "Script options"};
inline constexpr Text ClientButton{2808, "Client"};
inline constexpr Text EventConfigurationSaved{2849, "Configuration saved"};
inline constexpr Text EventProjectConfiguration{2852, "Project configuration"};
inline constexpr Text EventBeforeSaving{3019, "Before saving config"};
inline constexpr Text EventBeforePrinting{3085, "Before printing"};
inline constexpr Text EventBeforeScan{3224, "Before scan"};
inline constexpr Text EnterTimeOffset{3225, "Enter time offset in seconds"};
inline constexpr Text TimeOffset{3226, "Time offset: %gs"};
inline constexpr Text SettingsReportFilter{3251, "Text files (*.txt)"};
inline constexpr Text CsvFiles{3302, "CSV files (*.csv)"};
inline constexpr Text ExportTopic{3451, "Export"};
inline constexpr Text AutomationTopic{24144, "Automation"};
inline constexpr Text ScriptButtonText{3479, "Button text"};
inline constexpr Text ExportChannelName{3631, "Channel name"};
} // namespace text
