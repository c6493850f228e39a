#include "toolkit/menus/menu_replacements.h"

#include "common/strings/language.h"
#include "toolkit/menus/command_registry.h"

#include <QAction>
#include <QMenu>

namespace {

QAction* FindItemByText(const QWidget& menu, QString text)
{
    text.remove('&');
    for (QAction* item : menu.actions()) {
        if (!item->isSeparator() && item->text().remove('&').compare(text, Qt::CaseInsensitive) == 0)
            return item;
    }
    return nullptr;
}

QAction* FindItemByCommand(const QMenu& menu, CommandId id)
{
    for (QAction* item : menu.actions()) {
        if (CommandRegistry::IdOf(*item) == id)
            return item;
        if (const QMenu* popup = item->menu()) {
            if (QAction* found = FindItemByCommand(*popup, id))
                return found;
        }
    }
    return nullptr;
}

} // namespace

void ApplyPopupMenuReplacements(QMenu& popup)
{
    for (const SubMenuItemInfo& entry : SubMenuItems())
        ApplySubMenuEntry(popup, entry);
}

void ApplySubMenuEntry(QMenu& popup, const SubMenuItemInfo& entry)
{
    if (entry.commandId != 0) {
        if (QAction* item = FindItemByCommand(popup, entry.commandId))
            item->setText(entry.replacement);
        return;
    }
    for (const QString& path : entry.path.split('~', Qt::SkipEmptyParts))
        ReplaceMenuTextByPath(popup, path, entry.replacement);
}

void ReplaceMenuTextByPath(const QWidget& menu, const QString& path, const QString& newText)
{
    const QString first = path.section('/', 0, 0);
    const QString rest = path.section('/', 1);
    if (rest.isEmpty()) {
        if (QAction* item = FindItemByText(menu, first))
            item->setText(newText);
    } else if (const QMenu* popup = FindSubMenuByText(menu, first)) {
        ReplaceMenuTextByPath(*popup, rest, newText);
    }
}

QMenu* FindSubMenuByText(const QWidget& menu, const QString& text, int* position)
{
    QAction* item = FindItemByText(menu, text);
    if (position)
        *position = static_cast<int>(menu.actions().indexOf(item));
    return item ? item->menu() : nullptr;
}
