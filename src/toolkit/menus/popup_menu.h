#pragma once

#include "toolkit/menus/command_set.h"

#include <QMenu>

#include <memory>

/// Appends the items to a popup, applies the language replacements and has the commands' rules asked whenever it
/// opens. `window` is the set that the commands address; null means the active window. GUI thread only.
void FillPopupMenu(QMenu& menu, const std::vector<MenuItem>& items, const CommandSet* window = nullptr);

/// Has the rules of the commands in this popup asked whenever it opens.
void UpdateStatesOnOpening(QMenu& menu);

/// A popup menu whose first item is a caption strip. It keeps the base style's look.
class CTitleMenu : public QMenu {
public:
    explicit CTitleMenu(QWidget* parent = nullptr);

    void AddTitle(const QString& title);

    QColor leftColor;
    QColor rightColor;
    QColor textColor;
    bool drawEdge = false;
};

/// A titled context menu, ready for exec().
std::unique_ptr<CTitleMenu> LoadTitledPopupMenu(const std::vector<MenuItem>& items, const QString& title,
                                                const CommandSet* window = nullptr);
