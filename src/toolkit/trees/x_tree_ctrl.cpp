#include "toolkit/trees/x_tree_ctrl.h"

#include "toolkit/trees/label_tip_delegate.h"
#include "toolkit/trees/tree_helpers.h"

#include <QKeyEvent>

namespace {

enum Role {
    CheckRole = Qt::UserRole + 1000,
    ImageRole,
    SelectedImageRole
};

/// The check state and the image indexes are -1 until they are set.
int RoleValue(const QVariant& value)
{
    return value.isValid() ? value.toInt() : -1;
}

class SortableItem : public QTreeWidgetItem {
public:
    using QTreeWidgetItem::QTreeWidgetItem;

    bool operator<(const QTreeWidgetItem& other) const override
    {
        const auto* tree = static_cast<const XTreeCtrl*>(treeWidget());
        const auto key = [tree](const QTreeWidgetItem& item) { return std::pair(tree->SortRank(&item), item.text(0)); };
        return key(*this) < key(other);
    }
};

} // namespace

/// Shows the check state and the images that the tree keeps in roles of its own.
class XTreeCtrl::Delegate : public LabelTipDelegate {
public:
    explicit Delegate(XTreeCtrl& tree) : LabelTipDelegate(&tree), m_tree(tree) {}

    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        const Role imageRole = option->state.testFlag(QStyle::State_Selected) ? SelectedImageRole : ImageRole;
        if (const QIcon image = m_tree.m_images.value(RoleValue(index.data(imageRole))); !image.isNull()) {
            option->features |= QStyleOptionViewItem::HasDecoration;
            option->icon = image;
        }
        const auto check = static_cast<TreeCheck>(RoleValue(index.data(CheckRole)));
        if (!m_tree.m_showCheckBoxes || check == TreeCheck::None)
            return;
        option->features |= QStyleOptionViewItem::HasCheckIndicator;
        option->checkState = check == TreeCheck::Checked ? Qt::Checked
                             : check == TreeCheck::Mixed ? Qt::PartiallyChecked
                                                         : Qt::Unchecked;
        if (check == TreeCheck::Locked)
            option->state &= ~QStyle::State_Enabled;
    }

private:
    const XTreeCtrl& m_tree;
};

XTreeCtrl::XTreeCtrl(QWidget* parent) : QTreeWidget(parent), m_delegate(new Delegate(*this))
{
    setHeaderHidden(true);
    setSelectionMode(ExtendedSelection);
    setItemDelegate(m_delegate);
}

void XTreeCtrl::SetImageList(const QList<QIcon>& images)
{
    m_images = images;
    scheduleDelayedItemsLayout();
}

void XTreeCtrl::ShowCheckBoxes(bool show)
{
    m_showCheckBoxes = show;
    scheduleDelayedItemsLayout();
}

QTreeWidgetItem* XTreeCtrl::InsertItemText(const QString& text, QTreeWidgetItem* parent, int position)
{
    return InsertItemImage(text, NoImage, NoImage, parent, position);
}

QTreeWidgetItem* XTreeCtrl::InsertItemImage(const QString& text, int image, int selectedImage, QTreeWidgetItem* parent,
                                            int position)
{
    if (!parent)
        parent = invisibleRootItem();
    auto* item = new SortableItem(QStringList{text});
    SetItemImage(item, image, selectedImage);
    parent->insertChild(position < 0 ? parent->childCount() : std::min(position, parent->childCount()), item);
    if (m_showCheckBoxes)
        SetCheckState(item, TreeCheck::Unchecked);
    return item;
}

void XTreeCtrl::DeleteTrackedItem(QTreeWidgetItem* item)
{
    delete item;
}

void XTreeCtrl::DeleteAllTracked()
{
    clear();
}

void XTreeCtrl::SetItemImage(QTreeWidgetItem* item, int image, int selectedImage)
{
    item->setData(0, ImageRole, image);
    item->setData(0, SelectedImageRole, selectedImage);
}

int XTreeCtrl::GetItemImage(const QTreeWidgetItem* item)
{
    return RoleValue(item->data(0, ImageRole));
}

int XTreeCtrl::GetSelectedItemImage(const QTreeWidgetItem* item)
{
    return RoleValue(item->data(0, SelectedImageRole));
}

void XTreeCtrl::SetItemBold(QTreeWidgetItem* item, bool bold)
{
    QFont font = item->font(0);
    font.setBold(bold);
    item->setFont(0, font);
}

bool XTreeCtrl::IsItemBold(const QTreeWidgetItem* item)
{
    return item->font(0).bold();
}

TreeCheck XTreeCtrl::GetCheckState(const QTreeWidgetItem* item)
{
    return item ? static_cast<TreeCheck>(RoleValue(item->data(0, CheckRole))) : TreeCheck::None;
}

void XTreeCtrl::SetCheckState(QTreeWidgetItem* item, TreeCheck state)
{
    if (!checkBoxesOn || GetCheckState(item) == TreeCheck::Locked)
        return;
    if (options.Has(TreeOption::RootWithoutCheck) && item == topLevelItem(0))
        state = TreeCheck::None;
    item->setData(0, CheckRole, static_cast<int>(state));
}

void XTreeCtrl::SetCheckStateRecursive(QTreeWidgetItem* item, TreeCheck state, TreeItems* changed)
{
    SetCheckState(item, state);
    for (int index = 0; index < item->childCount(); ++index) {
        SetCheckStateRecursive(item->child(index), state, changed);
        if (changed)
            changed->push_back(item->child(index));
    }
}

TreeCheck XTreeCtrl::UpdateCheckStates()
{
    return DeriveFromChildren(invisibleRootItem());
}

void XTreeCtrl::ApplyCheckClick(QTreeWidgetItem* item, TreeCheck state)
{
    TreeItems changed{item};
    SetCheckStateRecursive(item, state, &changed);
    UpdateCheckStates();
    OnItemsChecked(changed, state);
}

QString XTreeCtrl::GetItemPath(const QTreeWidgetItem* item, QChar separator, bool includeRoot)
{
    return BuildTreeItemPath(item, separator, includeRoot ? 0 : 1);
}

bool XTreeCtrl::IsAncestor(const QTreeWidgetItem* item, const QTreeWidgetItem* candidate)
{
    while (item && (item = item->parent())) {
        if (item == candidate)
            return true;
    }
    return false;
}

bool XTreeCtrl::IsLeafItem(const QTreeWidgetItem* item) const
{
    return item->childCount() == 0 && !IsItemBold(item);
}

void XTreeCtrl::SortChildren(QTreeWidgetItem* parent)
{
    (parent ? parent : invisibleRootItem())->sortChildren(0, Qt::AscendingOrder);
}

QRect XTreeCtrl::CheckBoxRect(const QTreeWidgetItem* item) const
{
    QStyleOptionViewItem option;
    initViewItemOption(&option);
    option.rect = visualItemRect(item);
    m_delegate->initStyleOption(&option, indexFromItem(item));
    if (!option.features.testFlag(QStyleOptionViewItem::HasCheckIndicator))
        return {};
    return style()->subElementRect(QStyle::SE_ItemViewItemCheckIndicator, &option, this);
}

QTreeWidgetItem* XTreeCtrl::ItemAtLabel(QPoint point) const
{
    QTreeWidgetItem* item = itemAt(point);
    const bool onLabel = item && visualRect(indexAt(point)).contains(point) && !CheckBoxRect(item).contains(point);
    return onLabel ? item : nullptr;
}

void XTreeCtrl::mousePressEvent(QMouseEvent* event)
{
    CancelPendingSelection();
    if (SwallowClick(*event))
        return;
    const QPersistentModelIndex oldIndex = currentIndex();
    const QPersistentModelIndex index = indexFromItem(ItemAtLabel(event->position().toPoint()));
    QTreeWidget::mousePressEvent(event);
    QTreeWidgetItem* item = itemFromIndex(index);
    if (!item)
        return;
    // A plain press into a selection may be the start of a drag, or ask for a menu for all of it.
    const bool intoSelection = item->isSelected() && !event->modifiers() && selectedItems().size() > 1;
    if (!intoSelection)
        SelectByUser(itemFromIndex(oldIndex), item, event->modifiers());
    else if (event->button() == Qt::LeftButton)
        m_pendingSelection = index;
}

void XTreeCtrl::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (!SwallowClick(*event))
        QTreeWidget::mouseDoubleClickEvent(event);
}

void XTreeCtrl::mouseMoveEvent(QMouseEvent* event)
{
    // With a button down, Qt would drag the current item along.
    if (!event->buttons())
        QTreeWidget::mouseMoveEvent(event);
}

void XTreeCtrl::mouseReleaseEvent(QMouseEvent* event)
{
    if (QTreeWidgetItem* item = itemFromIndex(std::exchange(m_pendingSelection, {})))
        SelectByUser(item, item, Qt::NoModifier);
    QTreeWidget::mouseReleaseEvent(event);
}

void XTreeCtrl::keyPressEvent(QKeyEvent* event)
{
    const bool readOnly = options.Has(TreeOption::ReadOnly);
    if (event->matches(QKeySequence::SelectAll)) {
        if (!readOnly) {
            TreeItems changed;
            SetAllCheckStates(TreeCheck::Checked, &changed);
            OnItemsChecked(changed, TreeCheck::Checked);
            OnCheckChanged(nullptr, currentItem());
        }
        return;
    }
    if (event->key() == Qt::Key_Space && currentItem() && !CheckBoxRect(currentItem()).isEmpty()) {
        if (!readOnly)
            ToggleCheck(currentItem());
        return;
    }
    const QPersistentModelIndex oldIndex = currentIndex();
    QTreeWidget::keyPressEvent(event);
    const bool selectsCurrent = event->key() == Qt::Key_Space;
    if (!currentItem() || (currentIndex() == oldIndex && !selectsCurrent))
        return;
    // Ctrl with an arrow key moves on without touching the ticks, so that Space can set them one by one.
    if (readOnly || (m_showCheckBoxes && event->modifiers().testFlag(Qt::ControlModifier)))
        setCurrentItem(currentItem());
    else
        SelectByUser(itemFromIndex(oldIndex), currentItem(), event->modifiers());
}

void XTreeCtrl::currentChanged(const QModelIndex& current, const QModelIndex& previous)
{
    OnSelChangingHook(itemFromIndex(previous), itemFromIndex(current));
    QTreeWidget::currentChanged(current, previous);
}

QItemSelectionModel::SelectionFlags XTreeCtrl::selectionCommand(const QModelIndex&, const QEvent* event) const
{
    // What the user does is SelectByUser's business.
    return event ? QItemSelectionModel::NoUpdate : QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows;
}

bool XTreeCtrl::SwallowClick(const QMouseEvent& event)
{
    const QPoint point = event.position().toPoint();
    QTreeWidgetItem* item = itemAt(point);
    if (!item)
        return false;
    const bool onBox = CheckBoxRect(item).contains(point);
    if (options.Has(TreeOption::ReadOnly))
        return onBox || ItemAtLabel(point);
    if (onBox && event.button() == Qt::LeftButton)
        ToggleCheck(item);
    return onBox;
}

void XTreeCtrl::ToggleCheck(QTreeWidgetItem* item)
{
    ApplyCheckClick(item, GetCheckState(item) == TreeCheck::Checked ? TreeCheck::Unchecked : TreeCheck::Checked);
    OnCheckChanged(nullptr, item);
}

void XTreeCtrl::SetAllCheckStates(TreeCheck state, TreeItems* changed)
{
    for (int index = 0; index < topLevelItemCount(); ++index) {
        SetCheckStateRecursive(topLevelItem(index), state, changed);
        if (changed)
            changed->push_back(topLevelItem(index));
    }
}

TreeCheck XTreeCtrl::DeriveFromChildren(QTreeWidgetItem* parent)
{
    std::optional<TreeCheck> level;
    for (int index = 0; index < parent->childCount(); ++index) {
        QTreeWidgetItem* item = parent->child(index);
        TreeCheck value = GetCheckState(item);
        if (item->childCount() > 0) {
            value = DeriveFromChildren(item);
            SetCheckState(item, value);
        } else if (value == TreeCheck::Locked || value == TreeCheck::None) {
            value = TreeCheck::Unchecked;
        }
        level = !level || level == value ? value : TreeCheck::Mixed;
    }
    return level.value_or(TreeCheck::Unchecked);
}

void XTreeCtrl::SelectByUser(QTreeWidgetItem* oldItem, QTreeWidgetItem* newItem, Qt::KeyboardModifiers modifiers)
{
    if (options.Has(TreeOption::ChecksIgnoreSelection)) {
        setCurrentItem(newItem);
        return;
    }
    const bool shift = multiSelectionKeys.Has(MultiSelectKey::Shift) && modifiers.testFlag(Qt::ShiftModifier);
    const bool control = multiSelectionKeys.Has(MultiSelectKey::Control) && modifiers.testFlag(Qt::ControlModifier);
    const bool extends = shift && oldItem && IsLeafItem(oldItem);
    const bool select = !(control && !shift && newItem->isSelected());
    if (!shift && !control)
        SetAllCheckStates(TreeCheck::Unchecked);
    if (!extends && !control)
        clearSelection();
    if (extends)
        oldItem->setSelected(true);

    const TreeCheck state = select ? TreeCheck::Checked : TreeCheck::Unchecked;
    TreeItems changed;
    for (QTreeWidgetItem* item : extends ? SiblingRangeTo(newItem) : TreeItems{newItem}) {
        item->setSelected(select);
        changed.push_back(item);
        SetCheckStateRecursive(item, state, &changed);
    }
    UpdateCheckStates();
    OnItemsChecked(changed, state);
    OnCheckChanged(oldItem, newItem);
}

/// The siblings between the first highlighted one and the item, both included.
TreeItems XTreeCtrl::SiblingRangeTo(QTreeWidgetItem* item)
{
    const TreeItems highlighted = CollectSiblings(item, true);
    if (highlighted.empty())
        return {item};
    const QTreeWidgetItem* parent = ParentOrRoot(item);
    const auto [first, last] = std::minmax({parent->indexOfChild(highlighted.front()), parent->indexOfChild(item)});
    TreeItems range;
    for (int index = first; index <= last; ++index)
        range.push_back(parent->child(index));
    return range;
}
