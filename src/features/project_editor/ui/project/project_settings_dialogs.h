#pragma once

#include "common/connector.h"
#include "engine/hooks/settings_dialogs.h"

#include <memory>

/// The dialogs behind the configuration window's commands, connected while the object lives. GUI thread.
class ProjectSettingsDialogs final : public SettingsDialogs {
public:
    SettingsResult EditPaths(const SettingsAccess& access) override;
    SettingsResult EditAutoFile(const SettingsAccess& access) override;
    SettingsResult EditDataReduction(const SettingsAccess& access) override;
    SettingsResult EditAutoTimes(const SettingsAccess& access) override;
    SettingsResult EditAlarmSettings(const SettingsAccess& access) override;
    SettingsResult EditExtras(const SettingsAccess& access, SaveMode saveMode,
                              std::optional<ConfigColumn> column) override;
    DefaultsResult EditDefaults(const SettingsAccess& access) override;
    SettingsResult EditChannelAlarms(const SettingsAccess& access, Channel& channel) override;
    std::optional<AlarmBlockChanges> AskAlarmValues(const SettingsAccess& access) override;

private:
    Connection<SettingsDialogs> m_connection{*this};
};

/// Connects the dialogs for as long as the result lives, and gives the math editors their menu commands.
std::shared_ptr<void> RegisterProjectSettings();
