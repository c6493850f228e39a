#pragma once

// The dialogs that the configuration window opens. GUI thread.

#include "engine/project/model/scan_layout.h"
#include "engine/project/model/settings/grid_columns.h"
#include "engine/project/model/settings/recording_settings.h"

#include <array>
#include <optional>
#include <vector>

class CProject;

/// What a settings dialog works on. It changes `edited`, and only on OK; the window then marks what has changed.
struct SettingsAccess {
    CProject& edited;   ///< the document, or its working copy
    CProject& document; ///< tells whether the project is measuring
    bool mayEditBase;
};

enum class SettingsResult {
    Cancelled,
    Unchanged,
    Modified,
};

struct DefaultsResult {
    SettingsResult result = SettingsResult::Cancelled;
    bool userCurvesModified = false;
    bool zeroMeasurementModified = false;
};

/// What is to be written into one standard level of several channels; an empty item stays as it is.
struct AlarmLevelChanges {
    std::optional<bool> enabled;
    std::optional<AlarmType> type;
    std::optional<QString> valueText;
    std::optional<Color> colour;
    std::optional<QString> delayText;
    std::optional<float> hysteresis;
    std::optional<bool> log;
    std::optional<std::uint32_t> alarmGroups;
    std::array<std::optional<int>, ActionsPerLevel> actions;
};

using AlarmBlockChanges = std::array<AlarmLevelChanges, StandardLevelCount>;

/// `Connected<SettingsDialogs>()`. Unconnected, their commands are disabled.
class SettingsDialogs {
public:
    virtual ~SettingsDialogs() = default;

    virtual SettingsResult EditPaths(const SettingsAccess&) { return SettingsResult::Cancelled; }
    /// With the page of the batch files.
    virtual SettingsResult EditAutoFile(const SettingsAccess&) { return SettingsResult::Cancelled; }
    virtual SettingsResult EditDataReduction(const SettingsAccess&) { return SettingsResult::Cancelled; }
    virtual SettingsResult EditAutoTimes(const SettingsAccess&) { return SettingsResult::Cancelled; }
    /// Appends its change lines to `edited.edit.pendingChangeLines`.
    virtual SettingsResult EditAlarmSettings(const SettingsAccess&) { return SettingsResult::Cancelled; }
    /// `saveMode` is the one chosen in the window. With a column, the sheet opens at that column's settings.
    virtual SettingsResult EditExtras(const SettingsAccess&, SaveMode /*saveMode*/, std::optional<ConfigColumn>)
    {
        return SettingsResult::Cancelled;
    }
    virtual DefaultsResult EditDefaults(const SettingsAccess&) { return {}; }

    /// The levels and alarm outputs of one channel of `edited`.
    virtual SettingsResult EditChannelAlarms(const SettingsAccess&, Channel&) { return SettingsResult::Cancelled; }
    /// Nothing when cancelled.
    virtual std::optional<AlarmBlockChanges> AskAlarmValues(const SettingsAccess&) { return std::nullopt; }
};

/// The image export of one thermal camera while its project is being configured.
struct CVImageExportInfo {
    DeviceId device;
    ImageExportSettings settings;
};

struct AutomationResult {
    bool exportModified = false;
    bool printModified = false;
};

/// The "Automation" sheet: `Connected<AutomationDialogs>()`. Unconnected, its command is disabled.
class AutomationDialogs {
public:
    virtual ~AutomationDialogs() = default;

    /// Nothing when cancelled.
    virtual std::optional<AutomationResult> EditAutomation(const SettingsAccess&, std::vector<CVImageExportInfo>&)
    {
        return std::nullopt;
    }
};
