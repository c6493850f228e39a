#pragma once

#include "app/core/main_window.h"
#include "app/frame/about_window.h"
#include "app/frame/project_windows.h"
#include "app/frame/tool_bars.h"
#include "app/kiosk/kiosk_lock.h"
#include "toolkit/frames/frame_host.h"

#include <QMainWindow>

class FrameMenu;
class QSessionManager;
class StatusPanes;

/// The main window. It holds the menu, the bars and the MDI area, and passes everything else on. The commands must be
/// defined before it is made. GUI thread only.
class CMainFrame : public QMainWindow, public MainWindow, public FrameHost {
public:
    CMainFrame();
    ~CMainFrame() override;

    StatusPanes& StatusBar() const { return *m_statusBar; }
    ProjectWindows& Windows() { return m_projectWindows; }
    /// While the other objects of the program are still whole.
    void DestroyWindows();

    // MainWindow
    void ShowAtStart() override;
    void SetInputEnabled(bool enabled) override;
    void OnStarted() override;
    void SetKioskLock(bool on) override;
    OpenEditor FindOpenEditor() override;
    void CloseAllViewsAndGlobalWindows() override;
    void StoreLastSettings() override;
    void OnMainTimer(bool fullSecond) override;
    void ShowActiveProjectWindows(bool hiddenBefore) override;
    void ShowOnlineAlarmWindow(bool raise) override;
    void OnUpdateFrameTitle() override;
    void TriggerCommand(int id) override;
    bool OpenConfigurationView(CProject& project) override;
    void CloseIdleProjects(const QString& userName, const QString& userId, int mode) override;
    void CloseProjectInteractive(CProject& project) override;
    void RunWindowCommand(const MainFrameCommandInfo& command) override;
    void SetInfoText(const QString& text, Color background) override;

    // FrameHost
    void OnFrameActivated(MDIFrame& frame) override;
    void OnFrameClosed(MDIFrame& frame) override;
    void RegisterWindow(QWidget& window) override;
    QList<QWidget*> RegisteredWindows() override;
    void ActivateFrameDeferred(MDIFrame& frame) override;
    void ShowInfoWindow(QWidget& window, bool show) override;
    void AddViewToolBar(QToolBar* bar, const QList<WindowKind>& kinds) override;
    void ShowStatusProgress(int range) override;
    void SetStatusProgress(int position) override;
    void HideStatusProgress() override;
    QString PrintIdText() const override;
    void SelectDefaultPrinter() override;

protected:
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    /// None: which bars show is a matter of commands and their rights.
    QMenu* createPopupMenu() override { return nullptr; }

private:
    void OnPaneClicked(int pane);
    void OnQueryEndSession(QSessionManager& session);
    void ShowAbout(const QString& picture);

    FrameMenu* m_menu;
    StatusPanes* m_statusBar;
    ToolBars m_toolBars;
    ProjectWindows m_projectWindows;
    KioskLock m_kioskLock;
    AboutWnd m_about;
    QList<QPointer<QWidget>> m_registeredWindows;
    bool m_inputEnabled = true;
};
