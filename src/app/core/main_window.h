#pragma once

#include "common/flags.h"
#include "common/geometry/color.h"

#include <QString>

class CProject;
struct MainFrameCommandInfo;

/// What the last alarm check found among the alarms that the user may see.
enum class AlarmPresence : unsigned {
    ActiveUnacknowledged = 0x1,
    ActiveAcknowledged = 0x2,
    GoneUnacknowledged = 0x4,
};

/// Windows whose work would be lost, and which therefore keep the program from closing.
enum class OpenEditor {
    None,
    Configuration,
    ProcessScreen,
    ThermalImage
};

/// The main window, as start-up, the tick and the shutdown see it: `Connected<MainWindow>()`. They work without one.
/// GUI thread only.
class MainWindow {
public:
    virtual ~MainWindow() = default;

    // Start-up and shutdown
    /// With its background picture and the placement of the last settings.
    virtual void ShowAtStart() {}
    virtual void SetInputEnabled(bool) {}
    /// Start-up is over: the user's toolbar pictures are loaded and dropped files accepted.
    virtual void OnStarted() {}
    /// Applies or lifts the kiosk lock-down, without changing the setting.
    virtual void SetKioskLock(bool) {}
    virtual OpenEditor FindOpenEditor() { return OpenEditor::None; }
    virtual void CloseAllViewsAndGlobalWindows() {}
    /// Puts the placement of the window and its bars into the last settings, before these are saved.
    virtual void StoreLastSettings() {}

    // The tick
    /// Every 50 ms: the panes of the status bar, the title and the bars.
    virtual void OnMainTimer(bool /*fullSecond*/) {}
    virtual void ShowActiveProjectWindows(bool /*hiddenBefore*/) {}
    /// Opens, restores or raises the online alarm window, and restores a minimised main window.
    virtual void ShowOnlineAlarmWindow(bool /*raise*/) {}

    // Services
    virtual void OnUpdateFrameTitle() {}
    /// Runs a menu command if its rule allows it.
    virtual void TriggerCommand(int /*id*/) {}
    virtual bool OpenConfigurationView(CProject&) { return false; }
    virtual void CloseIdleProjects(const QString& /*userName*/, const QString& /*userId*/, int /*mode*/) {}
    virtual void CloseProjectInteractive(CProject&) {}
    /// A queued command that only concerns a window: the device manager's row, the status window, a batch view.
    virtual void RunWindowCommand(const MainFrameCommandInfo&) {}

    /// The standing text of the status bar, on this background.
    virtual void SetInfoText(const QString& /*text*/, Color) {}
};
