#pragma once

#include <QString>

class QMenu;
class QWidget;
struct SubMenuItemInfo;

// The language file's texts for menus. A `menu` given as QWidget is a QMenu or a QMenuBar. Item texts are compared
// without regard to case and to "&". GUI thread only.

/// Applies every sub-menu entry, whatever top-level item it names.
void ApplyPopupMenuReplacements(QMenu& popup);
void ApplySubMenuEntry(QMenu& popup, const SubMenuItemInfo& entry);
/// The levels of the path are separated by "/".
void ReplaceMenuTextByPath(const QWidget& menu, const QString& path, const QString& newText);

/// The popup of the first item with that text; null when there is no such item or it opens no popup. `position`
/// receives the item's position, or -1.
QMenu* FindSubMenuByText(const QWidget& menu, const QString& text, int* position = nullptr);
