#pragma once

#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/menus/command_set.h"

#include <QList>

/// A button that the customise dialog offers. Its picture is the command's icon.
struct ToolBarButtonInfo {
    CommandId id = 0;
    QString label;
};

/// A toolbar that the user can rearrange. The arrangement is a list of command ids in the user's settings. It is saved
/// with each change, and not at the end, when another program may have changed it since.
class CDkToolBar : public XToolBar {
public:
    static constexpr CommandId CustomizeCommand = 33288;
    static constexpr CommandId Separator = -1;

    /// Without buttons the bar cannot be customised; with an empty `settingsGroup` nothing is saved or restored.
    CDkToolBar(std::vector<ToolBarButtonInfo> buttons, const QString& settingsGroup, const QString& valueName,
               QWidget* parent = nullptr);

    /// Shows these commands and offers as many rows of the button table as there are of them.
    void LoadToolBar(const QList<CommandId>& commands, bool restore);
    /// Saves an arrangement of the customise button alone unless one is saved already.
    void WriteDefaultState() const;
    void SaveState() const;
    void RestoreState();

    const QList<CommandId>& Arrangement() const { return m_arrangement; }
    void SetArrangement(const QList<CommandId>& commands);
    std::vector<ToolBarButtonInfo> OfferedButtons() const;
    QString LabelOf(CommandId id) const;

    /// The handler of CustomizeCommand: opens the dialog from the event loop, hides the bar meanwhile and docks it at
    /// the left afterwards.
    void OnCustomize();

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    void CustomizeAndDock();
    void RunCustomizeDialog();
    void OnContextMenu(const QPoint& screenPoint);

    std::vector<ToolBarButtonInfo> m_buttons;
    std::size_t m_offeredCount = 0;
    QString m_settingsGroup;
    QString m_valueName;
    QList<CommandId> m_arrangement;
};
