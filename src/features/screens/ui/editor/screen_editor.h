#pragma once

#include "features/screens/design_editor.h"
#include "features/screens/ui/editor/sw_tracker.h"
#include "features/screens/ui/window/item_commands.h"
#include "toolkit/menus/command_set.h"

#include <QPointer>

class ProjectPages;
class QKeyEvent;
class QToolBar;

/// The design mode of the process window, with its toolbar and commands. It works on a copy of the project's screens
/// until they are saved. GUI thread only.
class ScreenEditor : public QObject {
public:
    ScreenEditor(QMainWindow& mainFrame, StatusWindowBar& bar, ProjectPages& pages);
    ~ScreenEditor() override;

    bool IsOpen() const { return m_project != nullptr; }
    void OpenEditor(const std::shared_ptr<CProject>& project);
    /// A server can take a remote view away at any time.
    void CloseIfProjectIsGone();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // screen_editor.cpp
    void CancelEditor();
    void SaveConfiguration();
    void ClearConfiguration();
    void CloseEditor();
    bool MayDiscard() const;
    /// Shows the design as it is now.
    void Refresh();
    void CreateNewItem(SWItemType type, const QRect& rect, const QString& file = {});
    void ConfigureItem();
    /// False when the dialog is cancelled or a file is missing.
    bool EditItem(SWItemInfo& item);
    void FitTextItemSize(SWItemInfo& item) const;
    void ClampItemPosition(SWItemInfo& item) const;
    void ChooseShapeTool();
    void SetZPosition();
    void AddPage();
    void DeletePage();
    void ConfigurePage();
    void SetTool(std::optional<SWItemType> tool);

    // editor_commands.cpp
    void DefineCommands();
    void ShowToolBar();
    /// Whoever has opened the editor may have left it to another user.
    bool MayEdit() const;
    bool IsIdle() const { return IsOpen() && !m_tracker.IsTracking(); }
    /// The command of a key; 0 for none.
    static CommandId CommandOfKey(const QKeyEvent& key);
    bool OnKey(const QKeyEvent& key, bool onlyAsking);

    // editor_mouse.cpp
    void OnPress(QPoint point, bool toggles);
    void PlaceItem(QPoint point);
    void BeginItemDrag(QPoint point);
    void OnRelease(QPoint point);
    void EndItemDrag(const SWTracker::Result& drag);
    int FindItemAt(QPoint point) const;
    SWTracker::Grip GripAt(QPoint point) const;
    void ShowCursor(QPoint point);
    void DrawSelection(QPainter& painter) const;

    QMainWindow& m_mainFrame;
    StatusWindowBar& m_bar;
    ProjectPages& m_pages;
    QWidget& m_area;
    QPointer<QToolBar> m_toolBar;
    std::shared_ptr<CProject> m_project;
    DesignEditor m_editor;
    StatusWindowBar::EditedScreen m_screen;
    std::optional<ItemCommandBuilder> m_builder;
    std::optional<SWItemType> m_tool; ///< what the next click places; nothing in selection mode
    SWTracker m_tracker;
};
