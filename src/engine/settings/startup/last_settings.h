#pragma once

#include "common/geometry/rect.h"

#include <QString>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// What the user arranged in the last run that belongs to no project (#lastsettings.inf). Sort settings and display
// modes are numbers whose meaning their windows give them.

enum class WindowShowState : int {
    Unknown = 0,
    Normal = 1,
    Minimized = 2,
    Maximized = 3,
};

struct WindowPlacement {
    int flags = 0;
    WindowShowState showState = WindowShowState::Unknown;
    Rect normalRect;

    bool operator==(const WindowPlacement&) const = default;
};

struct SortModes {
    int eventLog = 0;
    int auditTrail = 0;
    int alarmActionLog = 0;
    int adminLog = 0;
    int alarmHistory = 0;
    int messageWindow = 1; ///< newest first
    int deviceManager = 0;

    bool operator==(const SortModes&) const = default;
};

struct OnlineAlarmWindowState {
    static constexpr int PartCount = 13;
    static constexpr int NoSize = -1;

    struct PartSizes {
        int first = NoSize;
        int second = NoSize;

        bool operator==(const PartSizes&) const = default;
    };

    int displayMode = 0;
    int sortMode = 1; ///< never 0
    Rect rect;
    std::array<PartSizes, PartCount> parts;

    bool operator==(const OnlineAlarmWindowState&) const = default;
};

struct LastSettingsInfo {
    bool smartQuit = false;        ///< this run ends by "Smart quit"; only written
    bool smartQuitRestart = false; ///< the last run did, so its windows are to be restored; only read
    bool userToolbarActive = false;
    int userToolbarStyle = 0;
    int kioskParts = 0;
    bool saveThreadWriteTest = false; ///< the save thread keeps testing whether it can write
    bool processWindowHidden = false;
    int batchDatabaseSplitter = 0;
    int navigatorBarSize = 0;
    int projectBarSize = 0;
    int trendPrintOption = 0;
    int language = 0; ///< a ProgramLanguage for the next start; 0 while none is chosen

    QString lastLoginName;
    QString lastProject;
    int lastSettingsPage = 0;

    std::vector<std::uint8_t> configurationPrintSelections;
    std::array<int, 6> statisticOptions = {1, 1, 1, 1, 1, 5}; ///< see `GetStatisticDefaults`
    SortModes sortModes;
    int daqManagerDisplayMode = 1; ///< details
    int deviceManagerDisplayMode = 0;

    WindowPlacement mainWindow;
    Rect projectConfigurationWindow;
    Rect deviceManagerWindow;
    OnlineAlarmWindowState onlineAlarmWindow;

    bool operator==(const LastSettingsInfo&) const = default;
};

/// An immutable snapshot. Any thread.
std::shared_ptr<const LastSettingsInfo> LastSettings();
void ChangeLastSettings(const std::function<void(LastSettingsInfo&)>& change);

/// A missing or damaged file leaves the defaults, without a message.
void LoadLastSettings();
/// The main window puts its placement into the record first. The service writes nothing.
void SaveLastSettings();
