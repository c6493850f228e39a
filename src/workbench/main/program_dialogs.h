#pragma once

struct UserToolbarSettings;

enum class SettingsSheetResult {
    Cancelled, ///< all is as before
    Changed,
    AdministrationChanged, ///< besides, somebody has to log in anew
};

/// The sheet behind "ZELK settings...": `Connected<ProgramSettingsSheet>()`. It publishes the new settings; the command
/// saves them and puts them into effect. Unconnected, the command is disabled. GUI thread only.
class ProgramSettingsSheet {
public:
    virtual ~ProgramSettingsSheet() = default;

    virtual SettingsSheetResult Run() { return SettingsSheetResult::Cancelled; }
};

/// The dialog behind "Define toolbar scripts...", in the same way.
class ToolBarScriptDialog {
public:
    virtual ~ToolBarScriptDialog() = default;

    /// False when cancelled.
    virtual bool Edit(UserToolbarSettings&) { return false; }
};
