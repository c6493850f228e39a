#pragma once

/// The events of a project to which a script can be attached.
enum class ScriptEvent : int {
    ProjectOpened = 0,
    ProjectClosed = 1,
    StartMeasurement = 2,
    EachScan = 3,
    StopMeasurement = 4,
    AutoFileCompleted = 5,
    DaqPreparation = 6,
    Unnamed = 7, ///< completes an electronic record before it is filed; set on the "Batchfiles" page
    Scheduler = 8,
    NewProjectCreated = 9,
    StatusWindowEvent = 10,
    ConfigurationSaved = 11,
    ProjectConfiguration = 12,
    BeforeSavingConfiguration = 13,
    BeforePrinting = 14,
    BeforeScan = 15,
};

inline constexpr int ScriptEventCount = 16;

/// Where a script run comes from. Scripts can read the number.
enum class ScriptKind : int {
    FirstProjectEvent = 0,
    FirstMessageGroup = 100,
    DialogEnd = 240,
    ScreenButton = 242,
    WebPage = 243,
    RequestWindow = 246,
    GlobalScheduler = 247,
    BatchSessionStart = 252,
    BatchSessionStop = 253,
    AlarmAction = 254,
    User = 255,
};

constexpr ScriptKind ScriptKindOf(ScriptEvent event)
{
    return static_cast<ScriptKind>(event);
}

constexpr ScriptKind MessageGroupScriptKind(int group)
{
    return static_cast<ScriptKind>(static_cast<int>(ScriptKind::FirstMessageGroup) + group);
}
