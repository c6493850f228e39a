#include "toolkit/bars/custom_tool_bar.h"

#include "common/binary_io.h"
#include "common/system/gui_call.h"
#include "common/system/registry.h"
#include "toolkit/bars/customize_tool_bar_dialog.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/menus/popup_menu.h"

#include <QContextMenuEvent>
#include <QMainWindow>

#include <algorithm>

namespace {

constexpr QPoint KeyboardMenuOffset(5, 5);
constexpr qsizetype IdSize = sizeof(std::int32_t);

QByteArray Encode(const QList<CommandId>& commands)
{
    QByteArray bytes(commands.size() * IdSize, '\0');
    for (qsizetype i = 0; i < commands.size(); ++i)
        StoreLe<std::int32_t>(bytes.data() + i * IdSize, commands[i]);
    return bytes;
}

} // namespace

CDkToolBar::CDkToolBar(std::vector<ToolBarButtonInfo> buttons, const QString& settingsGroup, const QString& valueName,
                       QWidget* parent)
    : XToolBar({}, parent), m_buttons(std::move(buttons)), m_settingsGroup(settingsGroup), m_valueName(valueName)
{
    setObjectName(valueName);
}

void CDkToolBar::LoadToolBar(const QList<CommandId>& commands, bool restore)
{
    m_offeredCount = std::min(m_buttons.size(), static_cast<std::size_t>(commands.size()));
    SetArrangement(commands);
    if (restore)
        RestoreState();
}

void CDkToolBar::WriteDefaultState() const
{
    if (!m_settingsGroup.isEmpty() && !ReadRegistryValue(m_settingsGroup, m_valueName))
        WriteRegistryValue(m_settingsGroup, m_valueName, Encode({CustomizeCommand, Separator}));
}

void CDkToolBar::SaveState() const
{
    if (!m_settingsGroup.isEmpty())
        WriteRegistryValue(m_settingsGroup, m_valueName, Encode(m_arrangement));
}

void CDkToolBar::RestoreState()
{
    const std::optional<QByteArray> bytes =
        m_settingsGroup.isEmpty() ? std::nullopt : ReadRegistryValue(m_settingsGroup, m_valueName);
    if (!bytes || bytes->size() % IdSize != 0)
        return;
    QList<CommandId> commands;
    for (qsizetype offset = 0; offset < bytes->size(); offset += IdSize) {
        const CommandId id = LoadLe<std::int32_t>(bytes->constData() + offset);
        if (id == Separator || std::ranges::find(m_buttons, id, &ToolBarButtonInfo::id) != m_buttons.end())
            commands.append(id);
    }
    SetArrangement(commands);
}

void CDkToolBar::SetArrangement(const QList<CommandId>& commands)
{
    m_arrangement = commands;
    qDeleteAll(actions());
    for (const CommandId id : m_arrangement) {
        if (id == Separator)
            addSeparator();
        else
            addAction(TheCommandRegistry().CreateAlias(id, LabelOf(id), this));
    }
}

std::vector<ToolBarButtonInfo> CDkToolBar::OfferedButtons() const
{
    return {m_buttons.begin(), m_buttons.begin() + static_cast<std::ptrdiff_t>(m_offeredCount)};
}

QString CDkToolBar::LabelOf(CommandId id) const
{
    const auto button = std::ranges::find(m_buttons, id, &ToolBarButtonInfo::id);
    return button != m_buttons.end() ? button->label : QString();
}

void CDkToolBar::OnCustomize()
{
    // Queued, because the dialog replaces the very button that may be running this command.
    if (!m_buttons.empty())
        PostToGuiThread(*this, [this] { CustomizeAndDock(); });
}

void CDkToolBar::CustomizeAndDock()
{
    hide();
    RunCustomizeDialog();
    if (auto* mainWindow = qobject_cast<QMainWindow*>(parentWidget())) {
        mainWindow->removeToolBar(this);
        setParent(mainWindow, Qt::Widget);
        mainWindow->addToolBar(Qt::LeftToolBarArea, this);
    }
    show();
}

void CDkToolBar::RunCustomizeDialog()
{
    CustomizeToolBarDialog(*this).DoModal();
    SaveState();
}

void CDkToolBar::OnContextMenu(const QPoint& screenPoint)
{
    if (m_buttons.empty() || isFloating() || !TheCommandRegistry().State(CustomizeCommand).enabled)
        return;
    QMenu menu;
    FillPopupMenu(menu, {{CustomizeCommand, "&Customize Toolbar"}});
    menu.exec(screenPoint);
}

void CDkToolBar::contextMenuEvent(QContextMenuEvent* event)
{
    OnContextMenu(event->reason() == QContextMenuEvent::Mouse ? event->globalPos() : mapToGlobal(KeyboardMenuOffset));
}

void CDkToolBar::keyPressEvent(QKeyEvent* event)
{
    if (event->keyCombination() == QKeyCombination(Qt::ShiftModifier, Qt::Key_F10))
        OnContextMenu(mapToGlobal(KeyboardMenuOffset));
    else
        XToolBar::keyPressEvent(event);
}

void CDkToolBar::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton && !m_buttons.empty() && TheCommandRegistry().State(CustomizeCommand).enabled)
        RunCustomizeDialog();
}
