#include "workbench/groups/group_manager.h"

#include "common/format.h"
#include "common/prompts.h"
#include "common/strings/number_lists.h"
#include "common/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "toolkit/controls/x_edit.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/style/icons.h"
#include "toolkit/trees/tree_helpers.h"
#include "workbench/groups/texts.h"

#include <QContextMenuEvent>
#include <QTimer>
#include <QTreeWidgetItemIterator>

#include <algorithm>
#include <map>

namespace {

constexpr int GroupImage = 0;
constexpr int NewGroupImage = 1;
constexpr int ChannelImage = 2;
constexpr int MaxTypedNameLength = 25;
constexpr int MaxInsertListLength = 500;
constexpr int MaxRemoveListLength = 80;
constexpr int SortedLabelLength = 19;
constexpr int TreeIndentation = 14;
constexpr QColor TreeBackground(190, 211, 230);
constexpr QChar PathSeparator = u'\t';

bool IsGroup(const QTreeWidgetItem* item)
{
    return item && XTreeCtrl::GetItemImage(item) == GroupImage;
}

int PositionOf(const QTreeWidgetItem* channelItem)
{
    return channelItem->data(0, Qt::UserRole).toInt();
}

TreeItems ChildrenOf(const QTreeWidgetItem& parent)
{
    TreeItems children;
    for (int index = 0; index < parent.childCount(); ++index)
        children.push_back(parent.child(index));
    return children;
}

TreeItems ChannelItems(QTreeWidget& tree)
{
    TreeItems items;
    for (QTreeWidgetItemIterator each(&tree); *each; ++each) {
        if (!IsGroup(*each))
            items.push_back(*each);
    }
    return items;
}

QTreeWidgetItem* ChildWithLabel(const QTreeWidgetItem& parent, const QString& label)
{
    const TreeItems children = ChildrenOf(parent);
    const auto found = std::ranges::find(children, label, [](const QTreeWidgetItem* item) { return item->text(0); });
    return found == children.end() ? nullptr : *found;
}

/// Groups by name, then channels by description or by number.
std::tuple<bool, QString, int> SortKey(const QTreeWidgetItem* item, bool channelsByTag)
{
    const QString label = item->text(0).left(SortedLabelLength);
    if (IsGroup(item))
        return {false, label, 0};
    return {true, channelsByTag ? label.section(u' ', 1).trimmed() : QString(), PositionOf(item)};
}

/// A flag for each channel; nothing when the user cancels or names none.
std::optional<std::vector<std::uint8_t>> AskChannels(const char* prompt, int maxLength, int channelCount)
{
    const std::optional<QString> list = ShowInputWindow({.caption = prompt, .maxLength = maxLength});
    std::vector<std::uint8_t> named;
    if (!list || !ParseRangeList(*list, named, channelCount))
        return std::nullopt;
    return named;
}

std::vector<MenuItem> ContextMenuOf(const QTreeWidgetItem* item)
{
    using enum GroupManager::Command;
    if (!IsGroup(item))
        return {{RemoveChannel, "&Remove"}};
    return {{InsertGroup, "Insert &Group"},
            {InsertChannels, "Insert &Channels"},
            MenuItem::Separator(),
            {RemoveGroup, "&Remove Group"},
            {RemoveChannels, "R&emove Channels"},
            {RemoveAllChannels, "Re&move All Channels"},
            MenuItem::Separator(),
            {Rename, "Rename"}};
}

QString StatusTipOf(CommandId id)
{
    using enum GroupManager::Command;
    static const std::map<CommandId, Text> tips = {{InsertGroup, text::InsertGroupTip},
                                                   {InsertChannels, text::InsertChannelsTip},
                                                   {RemoveGroup, text::RemoveGroupTip},
                                                   {RemoveChannels, text::RemoveChannelsTip},
                                                   {RemoveAllChannels, text::RemoveAllChannelsTip},
                                                   {Rename, text::RenameGroupTip}};
    const auto tip = tips.find(id);
    return tip == tips.end() ? QString() : LoadResourceText(tip->second);
}

} // namespace

GroupManager::GroupManager(CProject& project, GroupTreeKind kind, QWidget* parent)
    : CDragDropTreeCtrl(parent), m_project(project), m_kind(kind)
{
    SetImageList({LoadIcon(Icon::Folder), LoadIcon(Icon::FolderOpen), LoadIcon(Icon::Channel)});
    setIndentation(TreeIndentation);
    setUniformRowHeights(true);
    QPalette colours = palette();
    colours.setColor(QPalette::Base, TreeBackground);
    setPalette(colours);
    multiSelectionKeys = {MultiSelectKey::Shift, MultiSelectKey::Control};
    if (kind == GroupTreeKind::Editing) {
        setEditTriggers(SelectedClicked | EditKeyPressed);
        AddEditingCommands();
    } else {
        setEditTriggers(NoEditTriggers);
        ShowCheckBoxes(true);
    }
}

void GroupManager::Fill()
{
    DeleteAllTracked();
    m_selection = AllocBitBuffer(m_project.channels.Count(), true);
    m_channelIds = ChannelIds(m_project);
    if (!m_project.settings.groups)
        return;
    FillGroup(nullptr, *m_project.settings.groups);
    QTreeWidgetItem* root = topLevelItem(0);
    if (m_kind == GroupTreeKind::Selecting)
        SetCheckStateRecursive(root, TreeCheck::Checked);
    setCurrentItem(root);
    root->setExpanded(true);
}

void GroupManager::FillGroup(QTreeWidgetItem* parent, const ChannelGroup& group)
{
    QTreeWidgetItem* item = InsertGroupItem(parent, group.name);
    for (const ChannelGroup& child : group.children)
        FillGroup(item, child);
    if (group.members.empty())
        return;
    for (const int position : BitsToIntList(group.members, m_project.channels.Count())) {
        const ChannelSettings& channel = m_project.channels[position].settings;
        if (listAllChannels || channel.deviceType != MathDeviceType || !channel.formula.isEmpty())
            InsertChannelItem(item, position);
    }
    SortChildren(item);
}

QTreeWidgetItem* GroupManager::InsertGroupItem(QTreeWidgetItem* parent, const QString& name)
{
    QTreeWidgetItem* item = InsertItemImage(name, GroupImage, GroupImage, parent);
    SetItemBold(item, true);
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    return item;
}

QTreeWidgetItem* GroupManager::InsertChannelItem(QTreeWidgetItem* parent, int position)
{
    QTreeWidgetItem* item = InsertItemImage(FormatChannelLabel(position + 1), ChannelImage, ChannelImage, parent);
    item->setData(0, Qt::UserRole, position);
    return item;
}

QString GroupManager::FormatChannelLabel(int channelNumber) const
{
    QString label = Format("%-4d", channelNumber);
    if (!label.endsWith(u' '))
        label += u' ';
    const Channel* channel = m_project.channels.Find(channelNumber);
    if (!channel)
        return label;
    QStringList parts;
    const auto add = [&](GroupLabel wanted, const QString& part) {
        if (m_project.settings.groupManager.labels.Has(wanted) && !part.isEmpty())
            parts << part;
    };
    add(GroupLabel::Device, GetDeviceName(*channel));
    add(GroupLabel::Input, channel->settings.inputName);
    add(GroupLabel::Tag, channel->settings.tag);
    add(GroupLabel::Comment, channel->settings.comment);
    return label + parts.join(u'/');
}

void GroupManager::RefreshChannelLabels()
{
    for (QTreeWidgetItem* item : ChannelItems(*this))
        item->setText(0, FormatChannelLabel(PositionOf(item) + 1));
}

void GroupManager::SortChildren(QTreeWidgetItem* parent)
{
    if (!parent)
        return;
    const bool byTag = Settings()->display.channelSortMode == ChannelSortMode::ByTag;
    TreeItems children = ChildrenOf(*parent);
    std::vector<std::pair<decltype(SortKey(parent, byTag)), QTreeWidgetItem*>> keyed;
    for (QTreeWidgetItem* item : children)
        keyed.emplace_back(SortKey(item, byTag), item);
    std::ranges::stable_sort(
        keyed, {}, [](const auto& entry) -> const auto& { return entry.first; });
    std::ranges::transform(keyed, children.begin(), [](const auto& entry) { return entry.second; });
    if (children == ChildrenOf(*parent))
        return;
    // Taking an item out of the tree collapses it, so those that were open are opened again.
    QTreeWidgetItem* current = currentItem();
    TreeItems expanded;
    for (QTreeWidgetItemIterator each(this); *each; ++each) {
        if ((*each)->isExpanded())
            expanded.push_back(*each);
    }
    parent->takeChildren();
    parent->addChildren({children.begin(), children.end()});
    for (QTreeWidgetItem* item : expanded)
        item->setExpanded(true);
    setCurrentItem(current);
}

void GroupManager::SaveToProject()
{
    m_project.settings.groups.reset();
    if (const QTreeWidgetItem* root = topLevelItem(0))
        m_project.settings.groups = SaveGroup(*root);
}

ChannelGroup GroupManager::SaveGroup(const QTreeWidgetItem& item) const
{
    ChannelGroup group;
    group.name = item.text(0).left(MaxTypedNameLength);
    group.guid = QUuid::createUuid();
    if (item.childCount() > 0)
        group.members = AllocBitBuffer(m_project.channels.Count());
    for (const QTreeWidgetItem* child : ChildrenOf(item)) {
        if (IsGroup(child))
            group.children.push_back(SaveGroup(*child));
        else
            SetBit(group.members, PositionOf(child), true, m_project.channels.Count());
    }
    return group;
}

std::vector<int> GroupManager::GetSelectedChannels(bool emptyWhenAll) const
{
    std::vector<int> positions = BitsToIntList(m_selection, static_cast<int>(m_channelIds.size()));
    if (emptyWhenAll && positions.size() == m_channelIds.size())
        return {};
    if (const auto renumbering = FollowChannels(m_channelIds, m_project)) {
        for (int& position : positions)
            position = (*renumbering)(position + 1) - 1;
        std::erase(positions, -1);
    }
    return positions;
}

void GroupManager::FillWithChoice(const QString& path, std::vector<int> positions)
{
    Fill();
    SelectItemByPath(path);
    ValidateChannelNumbers(m_project, positions);
    if (!positions.empty())
        CheckChannels(positions);
}

void GroupManager::CheckChannels(std::span<const int> positions)
{
    if (m_kind != GroupTreeKind::Selecting || !topLevelItem(0))
        return;
    BitBuffer wanted = AllocBitBuffer(m_project.channels.Count());
    IntListToBits(positions, wanted);
    SetCheckStateRecursive(topLevelItem(0), TreeCheck::Unchecked);
    for (QTreeWidgetItem* item : ChannelItems(*this)) {
        if (TestBit(wanted, PositionOf(item)))
            SetCheckState(item, TreeCheck::Checked);
    }
    UpdateCheckStates();
    PublishSelection(positions);
}

void GroupManager::OnItemsChecked(const TreeItems& items, TreeCheck state)
{
    if (m_kind != GroupTreeKind::Selecting)
        return;
    // The root stands for all channels, also for those that no group lists.
    const bool all = state == TreeCheck::Checked && std::ranges::count(items, topLevelItem(0)) > 0;
    BitBuffer changed = AllocBitBuffer(m_project.channels.Count(), all);
    for (const QTreeWidgetItem* item : items) {
        if (!IsGroup(item))
            SetBit(changed, PositionOf(item));
    }
    for (QTreeWidgetItem* item : ChannelItems(*this)) {
        if (TestBit(changed, PositionOf(item)))
            SetCheckState(item, state);
    }
    UpdateCheckStates();
    PublishSelection(all ? BitsToIntList(changed, m_project.channels.Count()) : std::vector<int>());
}

void GroupManager::PublishSelection(std::span<const int> furtherPositions)
{
    m_selection = AllocBitBuffer(m_project.channels.Count());
    for (const QTreeWidgetItem* item : ChannelItems(*this)) {
        if (GetCheckState(item) == TreeCheck::Checked)
            SetBit(m_selection, PositionOf(item));
    }
    IntListToBits(furtherPositions, m_selection);
    if (onSelectionChanged)
        onSelectionChanged();
}

QString GroupManager::GetSelectedItemPath() const
{
    QStringList labels;
    for (const QTreeWidgetItem* item = currentItem(); item && item->parent(); item = item->parent())
        labels.prepend(item->text(0));
    return labels.join(PathSeparator);
}

QString GroupManager::GetChosenItemPath() const
{
    return GetSelectedChannels(true).empty() && !GetSelectedChannels().empty() ? QString() : GetSelectedItemPath();
}

bool GroupManager::SelectItemByPath(const QString& path)
{
    QTreeWidgetItem* item = path.isEmpty() ? nullptr : topLevelItem(0);
    for (const QString& label : path.split(PathSeparator))
        item = item ? ChildWithLabel(*item, label) : nullptr;
    if (!item)
        return false;
    setCurrentItem(item);
    if (m_kind == GroupTreeKind::Selecting) {
        SetCheckStateRecursive(topLevelItem(0), TreeCheck::Unchecked);
        ApplyCheckClick(item, TreeCheck::Checked);
    }
    return true;
}

bool GroupManager::CanDrag(QTreeWidgetItem*)
{
    return m_kind == GroupTreeKind::Editing;
}

bool GroupManager::CanDropOn(QTreeWidgetItem* target, QTreeWidgetItem*)
{
    return IsGroup(target);
}

bool GroupManager::PrepareDrop(QTreeWidgetItem* target, QTreeWidgetItem* dragged, int& position)
{
    if (IsGroup(dragged)) {
        position = static_cast<int>(std::ranges::count_if(ChildrenOf(*target), IsGroup));
        return true;
    }
    position = 0;
    return !ChildWithLabel(*target, dragged->text(0));
}

void GroupManager::AfterItemCopied(QTreeWidgetItem* copy, QTreeWidgetItem* source, DropMode mode)
{
    CDragDropTreeCtrl::AfterItemCopied(copy, source, mode);
    copy->setFlags(source->flags());
}

DropMode GroupManager::GetDropMode()
{
    switch (ShowRequestDialog(text::ZelkMessage, "Move or copy items?", "Move", "Copy")) {
    case REQ_YES:
        return DropMode::Move;
    case REQ_NO:
        return DropMode::Copy;
    default:
        return DropMode::Refuse;
    }
}

void GroupManager::OnItemDropped(QTreeWidgetItem*, QTreeWidgetItem*, const QString&, DropMode)
{
    modified = true;
}

bool GroupManager::edit(const QModelIndex& index, EditTrigger trigger, QEvent* event)
{
    const bool handled = CDragDropTreeCtrl::edit(index, trigger, event);
    if (auto* editor = qobject_cast<QLineEdit*>(indexWidget(index)))
        LimitTypedText(*editor, MaxTypedNameLength);
    return handled;
}

void GroupManager::commitData(QWidget* editor)
{
    CDragDropTreeCtrl::commitData(editor);
    modified = true;
    // Later, since sorting would pull the row away from under the editor that is still closing.
    QTimer::singleShot(0, this, [this] {
        if (currentItem())
            SortChildren(currentItem()->parent());
    });
}

void GroupManager::contextMenuEvent(QContextMenuEvent* event)
{
    QTreeWidgetItem* item = itemAt(event->pos());
    if (m_kind != GroupTreeKind::Editing || !item)
        return;
    setCurrentItem(item);
    const auto menu = LoadTitledPopupMenu(ContextMenuOf(item), LoadResourceText(text::Options), &m_commands);
    for (QAction* action : menu->actions())
        action->setStatusTip(StatusTipOf(action->objectName().toInt()));
    menu->exec(event->globalPos());
}

void GroupManager::AddEditingCommands()
{
    using Item = QTreeWidgetItem;
    const auto add = [this](CommandId id, std::function<void(Item&)> action, std::function<bool(Item*)> applies) {
        m_commands.Handle(
            id, [this, action] { action(*currentItem()); },
            [this, applies] { return currentItem() && applies(currentItem()); });
    };
    const auto hasChildren = [](Item* item) { return item->childCount() > 0; };
    const auto belowRoot = [](Item* item) { return item->parent() != nullptr; };
    const auto remove = [this](Item& item) {
        DeleteTrackedItem(&item);
        modified = true;
    };
    add(
        InsertGroup, [this](Item& group) { OnInsertGroup(group); }, IsGroup);
    add(
        InsertChannels, [this](Item& group) { OnInsertChannels(group); }, IsGroup);
    add(RemoveGroup, remove, belowRoot);
    add(RemoveChannel, remove, belowRoot);
    add(
        RemoveChannels, [this](Item& group) { OnRemoveChannels(group); }, hasChildren);
    add(
        RemoveAllChannels, [this](Item& group) { RemoveChannelItems(group, [](int) { return true; }); }, hasChildren);
    add(
        Rename, [this](Item& group) { editItem(&group); }, IsGroup);
}

void GroupManager::OnInsertGroup(QTreeWidgetItem& group)
{
    const auto name = ShowInputWindow({.caption = "Enter group name", .maxLength = MaxTypedNameLength});
    if (!name || name->isEmpty())
        return;
    QTreeWidgetItem* item = InsertGroupItem(&group, *name);
    SetItemImage(item, GroupImage, NewGroupImage);
    SortChildren(&group);
    setCurrentItem(item);
    modified = true;
}

void GroupManager::OnInsertChannels(QTreeWidgetItem& group)
{
    const int count = m_project.channels.Count();
    auto named = AskChannels("Input channel (line) number", MaxInsertListLength, count);
    if (!named)
        return;
    for (const QTreeWidgetItem* child : ChildrenOf(group)) {
        if (!IsGroup(child) && PositionOf(child) < count)
            (*named)[PositionOf(child)] = 0;
    }
    QTreeWidgetItem* last = &group;
    for (int position = 0; position < count; ++position) {
        if ((*named)[position] != 0)
            last = InsertChannelItem(&group, position);
    }
    SortChildren(&group);
    setCurrentItem(last);
    modified = true;
}

void GroupManager::OnRemoveChannels(QTreeWidgetItem& group)
{
    const int count = m_project.channels.Count();
    if (const auto named = AskChannels("Remove channels", MaxRemoveListLength, count))
        RemoveChannelItems(group, [&](int position) { return position < count && (*named)[position] != 0; });
}

void GroupManager::RemoveChannelItems(QTreeWidgetItem& group, const std::function<bool(int)>& isMeant)
{
    for (QTreeWidgetItem* child : ChildrenOf(group)) {
        if (!IsGroup(child) && isMeant(PositionOf(child)))
            DeleteTrackedItem(child);
    }
    modified = true;
}
