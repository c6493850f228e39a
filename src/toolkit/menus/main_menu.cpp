#include "toolkit/menus/main_menu.h"

#include "common/strings/language.h"
#include "toolkit/menus/menu_look.h"
#include "toolkit/menus/menu_replacements.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/menus/running_command.h"
#include "toolkit/menus/texts.h"

#include <QMenu>

#include <array>

namespace {

constexpr std::array TitleTextIds{text::MenuBatchManager.id,    text::MenuProject.id,    text::MenuDisplay.id,
                                  text::MenuDataAcquisition.id, text::MenuMathematic.id, text::MenuConfiguration.id,
                                  text::MenuExtras.id,          text::MenuWindow.id,     text::MenuHelp.id};

/// A popup of the bar. It covers the bottom line of its pressed item, so that the two look like one.
class BarPopup : public QMenu {
public:
    using QMenu::QMenu;

protected:
    void showEvent(QShowEvent* event) override
    {
        if (CurrentMenuStyle() != MenuStyle::Off)
            move(x(), y() - 1);
        QMenu::showEvent(event);
    }
};

/// The menu may be open, or be running the very command that caused this.
void Discard(QMenuBar& bar, QMenu& popup)
{
    bar.removeAction(popup.menuAction());
    popup.hide();
    DeleteAfterCommands(popup);
}

} // namespace

MainMenu::MainMenu(QWidget* parent) : QMenuBar(parent)
{
    setNativeMenuBar(false);
    connect(&TheCommandRegistry(), &CommandRegistry::ActiveSetChanged, this, [this] {
        RemoveOptionsMenu();
        AddOptionsMenu();
    });
}

void MainMenu::SetCommandPresent(CommandId id, bool present)
{
    if (present)
        m_absentCommands.erase(id);
    else
        m_absentCommands.insert(id);
}

void MainMenu::SetPopupPresent(TopMenu popup, bool present)
{
    if (present)
        m_absentPopups.erase(popup);
    else
        m_absentPopups.insert(popup);
}

void MainMenu::Rebuild()
{
    RemoveOptionsMenu();
    for (const auto& [top, popup] : m_popups)
        Discard(*this, *popup);
    m_popups.clear();

    CommandRegistry& registry = TheCommandRegistry();
    for (const CommandRegistry::MenuEntry& entry : registry.MenuEntries()) {
        if (m_absentPopups.contains(entry.path.top) || m_absentCommands.contains(entry.id))
            continue;
        QMenu& popup = PopupAt(entry.path);
        if (entry.id == 0) {
            popup.addSeparator();
            continue;
        }
        QAction* action = registry.Action(entry.id);
        action->setText(registry.Find(entry.id)->caption); // Replacement paths name the built-in texts.
        popup.addAction(action);
    }
    for (const auto& [top, popup] : m_popups)
        addMenu(popup);

    ApplyMainMenuReplacements();
    AddOptionsMenu();
}

QMenu* MainMenu::Popup(TopMenu popup) const
{
    const auto found = m_popups.find(popup);
    return found != m_popups.end() ? found->second : nullptr;
}

QMenu& MainMenu::PopupAt(const MenuPath& path)
{
    QMenu*& top = m_popups[path.top];
    if (!top) {
        top = new BarPopup(LoadResourceTextBuffer(TitleTextIds.at(static_cast<std::size_t>(path.top))), this);
        UpdateStatesOnOpening(*top);
    }
    QMenu* menu = top;
    for (const QString& title : path.popups) {
        QMenu* popup = FindSubMenuByText(*menu, title);
        if (!popup) {
            popup = menu->addMenu(title);
            UpdateStatesOnOpening(*popup);
        }
        menu = popup;
    }
    return *menu;
}

void MainMenu::ApplyMainMenuReplacements()
{
    std::vector<MainMenuItemInfo>& items = MainMenuItems();
    int position = 0;
    for (int index = 0; index < std::ssize(items); ++index) {
        MainMenuItemInfo& item = items[static_cast<std::size_t>(index)];
        QMenu* popup = Popup(static_cast<TopMenu>(index));
        item.present = popup != nullptr;
        item.position = item.present ? position++ : position;
        if (!popup || !LanguageReplacementActive())
            continue;
        if (!item.replacement.isEmpty())
            popup->setTitle(item.replacement);
        for (const SubMenuItemInfo& entry : SubMenuItems()) {
            if (entry.mainIndex == index)
                ApplySubMenuEntry(*popup, entry);
        }
    }
}

void MainMenu::AddOptionsMenu()
{
    const CommandSet* window = TheCommandRegistry().ActiveSet();
    if (!window || window->optionsMenu.empty())
        return;
    m_optionsMenu = new BarPopup(LoadResourceText(text::MenuOptions), this);
    FillPopupMenu(*m_optionsMenu, window->optionsMenu, window);
    addMenu(m_optionsMenu);
}

void MainMenu::RemoveOptionsMenu()
{
    if (m_optionsMenu)
        Discard(*this, *std::exchange(m_optionsMenu, nullptr));
}

std::span<const int> MainMenuTextIds()
{
    return TitleTextIds;
}
