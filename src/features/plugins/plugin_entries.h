#pragma once

#include <algorithm>
#include <array>
#include <string_view>

// clang-format off
inline constexpr std::array<std::string_view, 76> PluginEntryNames{
    "Startup", "DLLStartupInfo", "Cleanup", "NewProject", "NewProjectCreated", "ProjectLoaded", "PC_AddCustomButtons",
    "PC_CustomFunction", "PC_ChannelAdded", "MakeBatchFile", "InitBatchDirectory", "ModifyBatchFileInfo",
    "ModifyBatchInfo", "DefineProjectName", "BatchConfigSetA", "ProjectStarted", "ProjectStopped", "ScanComplete",
    "CheckProjectConfiguration", "BDVAppendBatchMenu", "BDVMenuItem", "DataToClient", "DataFromServer",
    "ClientMonitoringStarted", "ClientMonitoringStopped", "AppendExtrasMenu", "ExtrasMenuItem", "AddEvent",
    "AutoFileCreated", "ConfigBatch", "ProjectConfigurationChanged", "ZELKLogin", "Template", "PrepareMeasurement",
    "DAFCreated", "ChannelAlarm", "OnlineRecordName", "IndicatorText", "CTStart", "CTStartEnable",
    "DLLGetDeviceHardwareInfo", "DLLGetScanData", "DLLGetData", "DLLGetAdditionalDeviceChannels",
    "DLLGetAdditionalDeviceChannels2", "DLLCheckDataFile", "DLLGetAdditionalDeviceChannelData", "DLLDeviceZoneInfo",
    "DLLAllowScan", "DLLGetCursorButtonHandling", "DLLCursorButton", "DLLNewAutoBatch", "DLLOpenBatchDatabase",
    "DLLSessionStatus", "DLLSetAFDBDirectory", "DLLGetTVPInfo", "DLLExtrasEnableMenuItem", "DLLSetAlarmMask",
    "DLLModifyChannelRawData", "DLLDataComputations", "DLLGetDataTime", "DLLDraw", "DLLF2D", "DLLF2DInfo",
    "DLLDrawOptions", "DLLTVDrawCmd", "DLLAllowDNR", "DLLAddDO", "DLLSetDO", "DLLScriptCommand", "DLLDeviceInputData",
    "DLLDeviceOutputData", "DLLDV2DZoneInfo", "DLLUniversalInput", "DLLECS", "DLLExport",
};
// clang-format on

/// One of those, by a name that the compiler checks.
struct PluginEntry {
    consteval PluginEntry(const char* name)
        : index(std::ranges::find(PluginEntryNames, name) - PluginEntryNames.begin())
    {
        static_cast<void>(PluginEntryNames.at(index));
    }

    std::size_t index;
};
