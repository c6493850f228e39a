#include "features/screens/ui/editor/screen_editor.h"

#include "common/system/manual.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "features/screens/texts.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"

#include <QKeyEvent>
#include <QMainWindow>

namespace {

/// A line of the toolbar; one without an id is a separator.
struct EditorButton {
    CommandId id = 0;
    const char* caption = "";
    const char* icon = "";
    CommandHandler run = {};
    CommandRule rule = {};
};

Qt::ToolBarArea ToolBarSide()
{
    const ProcessMonitorSettings settings = Settings()->processMonitor;
    if (settings.fullScreen || settings.side == DockSide::Left)
        return Qt::LeftToolBarArea;
    if (settings.side == DockSide::Right)
        return Qt::RightToolBarArea;
    return settings.side == DockSide::Top ? Qt::TopToolBarArea : Qt::BottomToolBarArea;
}

std::optional<QPoint> StepOfKey(int key)
{
    const ProcessMonitorSettings settings = Settings()->processMonitor;
    switch (key) {
    case Qt::Key_Left:
        return QPoint(-settings.gridX, 0);
    case Qt::Key_Right:
        return QPoint(settings.gridX, 0);
    case Qt::Key_Up:
        return QPoint(0, -settings.gridY);
    case Qt::Key_Down:
        return QPoint(0, settings.gridY);
    default:
        return std::nullopt;
    }
}

} // namespace

void ScreenEditor::DefineCommands()
{
    using enum SWItemType;
    const auto own = [this](void (ScreenEditor::*method)()) { return std::bind_front(method, this); };
    const auto edit = [this](void (DesignEditor::*method)()) { return std::bind_front(method, &m_editor); };
    const auto tool = [this](std::optional<SWItemType> type) { return [this, type] { SetTool(type); }; };
    const auto idle = [this] { return IsIdle(); };
    const auto single = [this] { return IsIdle() && m_editor.SelectedItem(); };
    const auto any = [this] { return IsIdle() && m_editor.HasSelection(); };

    const EditorButton buttons[] = {
        {Cmd::EditorCancel, "Cancel editor", "dialog-cancel", own(&ScreenEditor::CancelEditor)},
        {Cmd::EditorSave, "Save configuration", "document-save", own(&ScreenEditor::SaveConfiguration)},
        {},
        {Cmd::EditorClear, "Clear configuration", "edit-clear-all", own(&ScreenEditor::ClearConfiguration)},
        {Cmd::EditorAddPage, "Add display page", "tab-new", own(&ScreenEditor::AddPage)},
        {Cmd::EditorDeletePage, "Delete display page", "tab-close", own(&ScreenEditor::DeletePage),
         [this] { return IsOpen() && m_editor.Design().pages.size() > 1; }},
        {Cmd::EditorPageConfiguration, "Page configuration", "document-properties", own(&ScreenEditor::ConfigurePage)},
        {},
        {Cmd::EditorSelectionMode, "Return to selection mode", "edit-select", tool(std::nullopt)},
        {Cmd::EditorUnselect, "Unselect item", "edit-select-none", [this] { m_editor.Select(DesignEditor::NoItem); }},
        {},
        {Cmd::EditorAddText, "Add text or channel value", "draw-text", tool(SWItemType::Text), idle},
        {Cmd::EditorAddBitmap, "Add bitmap", "insert-image", tool(Bitmap), idle},
        {Cmd::EditorAddBarGraph, "Add bargraph item", "office-chart-bar", tool(BarGraph), idle},
        {Cmd::EditorAddLed, "Add LED", "lamp-green", tool(Led), idle},
        {Cmd::EditorAddAnalogMeter, "Add analog meter", "speedometer", tool(AnalogMeter), idle},
        {Cmd::EditorAddMultiBitmap, "Add multibitmap", "view-preview", tool(MultiBitmap), idle},
        {Cmd::EditorAddTrend, "Add trend", "office-chart-line", tool(Trend), idle},
        {Cmd::EditorAddVideo, "Add video", "camera-video", tool(Video), idle},
        {Cmd::EditorAddResourceAnalysis, "Add resource analysis", "office-chart-pie", tool(Report),
         [this] { return IsIdle() && !AnalysisNames(*m_project).isEmpty(); }},
        {Cmd::EditorAddShape, "Add a line, circle or rectangle", "draw-ellipse", own(&ScreenEditor::ChooseShapeTool),
         idle},
        {},
        {Cmd::EditorAddPushButton, "Add push button for actions", "insert-button", tool(Button), idle},
        {Cmd::EditorAddSlider, "Add slider", "configure", tool(Slider), idle},
        {},
        {Cmd::EditorItemConfiguration, "Item configuration", "document-edit", own(&ScreenEditor::ConfigureItem),
         single},
        {Cmd::EditorCopyItem, "Copy item", "edit-duplicate", edit(&DesignEditor::CopyItem), any},
        {Cmd::EditorZPosition, "Z-Position", "object-order-front", own(&ScreenEditor::SetZPosition),
         [this, single] { return single() && m_editor.SelectedItem()->type != Video; }},
        {Cmd::EditorLockItem, "Lock item", "object-locked", edit(&DesignEditor::ToggleLock),
         [this, single] { return CommandState(single(), single() && m_editor.SelectedItem()->locked); }},
        {Cmd::EditorDeleteItem, "Delete item", "edit-delete", edit(&DesignEditor::DeleteItem), any},
        {},
        {Cmd::EditorUndo, "History back", "edit-undo", edit(&DesignEditor::HistoryBack),
         [this] { return IsIdle() && m_editor.CanGoBack(); }},
        {Cmd::EditorRedo, "History next", "edit-redo", edit(&DesignEditor::HistoryNext),
         [this] { return IsIdle() && m_editor.CanGoNext(); }},
        {Cmd::EditorCopy, "Copy to clipboard", "edit-copy", edit(&DesignEditor::CopyToClipboard), any},
        {Cmd::EditorPaste, "Copy from clipboard", "edit-paste",
         [this] { m_editor.PasteFromClipboard(m_project->channels.Count()); },
         [this] { return IsIdle() && m_editor.CanPaste(); }},
        {},
        {Cmd::EditorHelp, "Help", "help", [] { OpenManualAtTopic(text::ScreenEditorTopic.id); }},
    };

    m_toolBar = new XToolBar("Process monitoring editor", &m_mainFrame);
    m_toolBar->setObjectName("EditorToolbar");
    m_toolBar->toggleViewAction()->setVisible(false);
    m_toolBar->hide();
    for (const EditorButton& button : buttons) {
        if (button.id == 0) {
            m_toolBar->addSeparator();
            continue;
        }
        const auto runWhileOpen = [this, run = button.run] {
            if (IsOpen())
                run();
            Refresh();
        };
        const bool changesNothing = button.id == Cmd::EditorCancel || button.id == Cmd::EditorHelp;
        const auto mayRun = [this, changesNothing, rule = button.rule] {
            const CommandState state = rule ? rule() : CommandState(true);
            return changesNothing || !IsOpen() || MayEdit() ? state : CommandState(false, state.checked);
        };
        TheCommandRegistry().Define({.id = button.id,
                                     .caption = button.caption,
                                     .icon = NamedIcon(button.icon),
                                     .helpTopic = text::ScreenEditorTopic.id},
                                    runWhileOpen, mayRun);
        m_toolBar->addAction(TheCommandRegistry().Action(button.id));
    }
}

bool ScreenEditor::MayEdit() const
{
    return IsOpen() && CheckUserRight(Right::ProcessScreenEditor, m_project.get());
}

void ScreenEditor::ShowToolBar()
{
    m_mainFrame.addToolBar(ToolBarSide(), m_toolBar);
    if (ToolBarSide() == Qt::TopToolBarArea && !m_mainFrame.toolBarBreak(m_toolBar))
        m_mainFrame.insertToolBarBreak(m_toolBar);
    m_toolBar->show();
}

CommandId ScreenEditor::CommandOfKey(const QKeyEvent& key)
{
    if (key.matches(QKeySequence::Copy))
        return Cmd::EditorCopy;
    if (key.matches(QKeySequence::Paste))
        return Cmd::EditorPaste;
    if (key.matches(QKeySequence::Cut))
        return Cmd::EditorDeleteItem;
    static const std::pair<QKeyCombination, CommandId> Keys[] = {{Qt::Key_Delete, Cmd::EditorDeleteItem},
                                                                 {Qt::CTRL | Qt::Key_Z, Cmd::EditorUndo},
                                                                 {Qt::CTRL | Qt::Key_Y, Cmd::EditorRedo},
                                                                 {Qt::Key_F1, Cmd::EditorHelp}};
    const QKeyCombination pressed(key.modifiers() & ~Qt::KeypadModifier, static_cast<Qt::Key>(key.key()));
    for (const auto& [combination, id] : Keys) {
        if (combination == pressed)
            return id;
    }
    return 0;
}

bool ScreenEditor::OnKey(const QKeyEvent& key, bool onlyAsking)
{
    const CommandId command = CommandOfKey(key);
    const std::optional<QPoint> step = StepOfKey(key.key());
    const bool selectsAll = key.keyCombination() == (Qt::CTRL | Qt::Key_A);
    const bool cancelsDrag = key.key() == Qt::Key_Escape && m_tracker.IsTracking();
    if (onlyAsking || !(command || step || selectsAll || cancelsDrag))
        return command || step || selectsAll || cancelsDrag;

    m_tracker.Cancel();
    if (key.matches(QKeySequence::Cut))
        TheCommandRegistry().Execute(Cmd::EditorCopy);
    if (command)
        TheCommandRegistry().Execute(command);
    else if (step)
        m_editor.MoveSelection(*step, false);
    else if (selectsAll)
        m_editor.SelectWithin(std::nullopt);
    Refresh();
    return true;
}
