#pragma once

#include <cstdint>

/// How a project object came into being. Not stored.
enum class OpenKind : std::int32_t {
    Frameless = 0, ///< a document without a window
    Visible = 1,   ///< a document with windows
    Hidden = 2,    ///< a helper project (working copy, gap data, import); never among the documents
    Undecided = 3,
};

/// Where a project comes from, also called its kind ("ORIGIN:").
enum class ProjectOrigin : std::int32_t {
    Local = 0,
    FileImport = 2,     ///< made from a recorder's data file
    DeviceDownload = 3, ///< read from a device's memory; gap-data projects too
    RelativeTime = 4,
    RemoteView = 5,   ///< mirrors a project that runs on another instance
    BatchFile = 6,    ///< unpacked from a ".baf" file
    ReceivedFile = 7, ///< opened from a file that another instance sent; titles show "#"
};

/// The kind number of a window. Window layouts store it.
enum class WindowKind : std::int32_t {
    None = 0,
    Configuration = 1,
    Numeric = 2,
    Graph = 3, ///< trend of recorded data
    Statistics = 4,
    Text = 5,
    Base = 6,
    Trend = 7,
    Solo = 8,
    EventLog = 9,
    AlarmHistory = 10,
    AlarmOnline = 11,
    LongTermTrend = 12,
    Bar = 14,
    Cursor = 15,
    Messages = 16,
    Thermal = 17,
    Profile = 18,
    ThermalReplay = 19,
    ThermalAlarm = 20,
    ThermalDevice = 21,
    OfflineProfile = 22,
    AlarmGraph = 23,
    ThermalProfile = 24,
    ThermalWindowProfile = 25, ///< a profile opened from a thermal window
    Report = 26,
    ResourceAnalysis = 27,
    AnalysisManager = 28,
    ReportManager = 29,
    DeviceManager = 30,
};

/// Windows that follow a running measurement.
constexpr bool IsLiveView(WindowKind kind)
{
    using enum WindowKind;
    return kind == Text || kind == Trend || kind == Solo || kind == LongTermTrend || kind == Bar || kind == Thermal ||
           kind == Profile || kind == ThermalProfile || kind == ResourceAnalysis;
}

/// Windows that show recorded data.
constexpr bool IsOtherDataView(WindowKind kind)
{
    using enum WindowKind;
    return kind == Numeric || kind == Graph || kind == Statistics || kind == ThermalReplay || kind == OfflineProfile ||
           kind == AlarmGraph || kind == ThermalWindowProfile;
}

/// What a project tells its windows.
enum class ProjectViewHint : std::uint32_t {
    Repaint = 0,
    DataChanged = 0x1, ///< the channels or the data behind the window changed: read everything again
    NewValues = 0x2,
    NewDataFile = 0x4, ///< relative time axes start again
    TitleChanged = 0x8,
    EventLogChanged = 0x10,
    AlarmBandsChanged = 0x20,
    SettingsChanged = 0x40, ///< configuration, channel groups or look
    RestartOnline = 0x80,   ///< forget how far the scan history has been read
    MeasurementStarted = 0x100,
    RightsChanged = 0x400,
    RecordingStopped = 0x800,
    HideCursors = 0x1000,
    RestoreCursors = 0x2000,
    RecordedDataChanged = 0x10000,
};
