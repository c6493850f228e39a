#include "toolkit/bars/customize_tool_bar_dialog.h"

#include "toolkit/bars/custom_tool_bar.h"
#include "toolkit/bars/texts.h"
#include "toolkit/menus/command_registry.h"

#include <QListWidget>
#include <QStyle>

#include <algorithm>

namespace {

constexpr QSize InitialSize(720, 400);

/// For an entry without a picture: every row of the list is as high as the one that is measured first.
QIcon BlankIcon(const QWidget& list)
{
    const int size = list.style()->pixelMetric(QStyle::PM_SmallIconSize);
    QPixmap pixmap(size, size);
    pixmap.fill(Qt::transparent);
    return pixmap;
}

void AddEntry(QListWidget& list, const CDkToolBar& bar, CommandId id)
{
    auto* item = new QListWidgetItem(id == CDkToolBar::Separator ? "Separator" : bar.LabelOf(id), &list);
    item->setData(Qt::UserRole, id);
    const CommandInfo* info = TheCommandRegistry().Find(id);
    item->setIcon(info && !info->icon.isNull() ? info->icon : BlankIcon(list));
}

} // namespace

CustomizeToolBarDialog::CustomizeToolBarDialog(CDkToolBar& bar)
    : XDialog("Customize Toolbar", nullptr, DialogButtons::Ok), m_bar(bar)
{
    SetHelpContext(text::UserToolBarTopic.id);
    SetInitialSize(InitialSize.width(), InitialSize.height());
    OkButton()->setText("&Close");

    Form row = Body().Row();
    m_available = row.Column().List(IdAvailable, "A&vailable toolbar buttons:");
    Form buttons = row.Column();
    m_current = row.Column().List(IdCurrent, "Current &toolbar buttons:");

    const auto docked = [this] { return !m_bar.isFloating(); };
    buttons.Stretch();
    buttons
        .Button(
            IdAdd, "&Add", [this] { Add(); }, Icon::Right)
        .EnabledIf(docked);
    buttons
        .Button(
            IdRemove, "&Remove", [this] { Remove(); }, Icon::Left)
        .EnabledIf(docked)
        .EnabledIf([this] { return m_current->currentRow() >= 0; });
    buttons
        .Button(
            IdMoveUp, "Move &up", [this] { Move(-1); }, Icon::Up)
        .EnabledIf([this] { return CanMove(-1); });
    buttons
        .Button(
            IdMoveDown, "Move &down", [this] { Move(1); }, Icon::Down)
        .EnabledIf([this] { return CanMove(1); });
    buttons.Stretch();
    AddButton(IdReset, "R&eset", [this] {
        m_bar.RestoreState();
        Fill(-1);
    });

    connect(m_available, &QListWidget::itemDoubleClicked, this, &CustomizeToolBarDialog::Add);
    connect(m_current, &QListWidget::itemDoubleClicked, this, &CustomizeToolBarDialog::Remove);
    AddExchange([this] { Fill(static_cast<int>(m_bar.Arrangement().size()) - 1); }, {});
}

void CustomizeToolBarDialog::Fill(int currentRow)
{
    const int availableRow = m_available->currentRow();
    m_available->clear();
    AddEntry(*m_available, m_bar, CDkToolBar::Separator);
    for (const ToolBarButtonInfo& button : m_bar.OfferedButtons()) {
        if (!m_bar.Arrangement().contains(button.id))
            AddEntry(*m_available, m_bar, button.id);
    }
    m_available->setCurrentRow(std::clamp(availableRow, 0, m_available->count() - 1));

    m_current->clear();
    for (const CommandId id : m_bar.Arrangement())
        AddEntry(*m_current, m_bar, id);
    m_current->setCurrentRow(std::min(currentRow, m_current->count() - 1));
    UpdateRules();
}

/// The new button goes behind the selected one.
void CustomizeToolBarDialog::Add()
{
    if (m_bar.isFloating() || !m_available->currentItem())
        return;
    QList<CommandId> commands = m_bar.Arrangement();
    const int row = m_current->currentRow() >= 0 ? m_current->currentRow() + 1 : m_current->count();
    commands.insert(row, m_available->currentItem()->data(Qt::UserRole).toInt());
    m_bar.SetArrangement(commands);
    Fill(row);
}

void CustomizeToolBarDialog::Remove()
{
    const int row = m_current->currentRow();
    if (m_bar.isFloating() || row < 0)
        return;
    QList<CommandId> commands = m_bar.Arrangement();
    commands.removeAt(row);
    m_bar.SetArrangement(commands);
    Fill(row);
}

void CustomizeToolBarDialog::Move(int delta)
{
    const int row = m_current->currentRow();
    QList<CommandId> commands = m_bar.Arrangement();
    commands.swapItemsAt(row, row + delta);
    m_bar.SetArrangement(commands);
    Fill(row + delta);
}

bool CustomizeToolBarDialog::CanMove(int delta) const
{
    const int row = m_current->currentRow();
    return !m_bar.isFloating() && row >= 0 && row + delta >= 0 && row + delta < m_current->count();
}
