#include "features/user_admin/ui/users/user_tree.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/strings/characters.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "features/user_admin/ui/users/login_settings_dialogs.h"
#include "toolkit/menus/menu_replacements.h"
#include "toolkit/menus/popup_menu.h"
#include "toolkit/trees/tree_helpers.h"
#include "workbench/texts.h"

#include <QContextMenuEvent>

namespace {

constexpr int MaxGroupNameLength = 256;
constexpr char CopyFromUserCaption[] = "Copy settings from user...";

UserTree::Image KindOf(const QTreeWidgetItem* item)
{
    return static_cast<UserTree::Image>(UserTree::GetItemImage(item));
}

bool IsUser(const QTreeWidgetItem* item)
{
    return item && KindOf(item) == UserTree::USERTREE_IMAGE_USER;
}

bool IsLdapGroup(const QTreeWidgetItem* item)
{
    return item && KindOf(item) == UserTree::USERTREE_IMAGE_LDAP_GROUP;
}

bool IsPlainGroup(const QTreeWidgetItem* item)
{
    return item && KindOf(item) == UserTree::USERTREE_IMAGE_GROUP;
}

int MaxLabelLength(const QTreeWidgetItem* item)
{
    return IsUser(item) ? DialogUserLoginSettings::MaxNameLength : MaxGroupNameLength;
}

QStringList OwnLdapGroups()
{
    return GetLDAPUserGroups(GetCurrentUserName()).value_or(QStringList());
}

/// Nobody but an administrator may take away the directory group that gives him his rights.
bool MayModifyGroup(const QTreeWidgetItem& item)
{
    if (!IsLdapGroup(&item) || IsAdministrator() || !OwnLdapGroups().contains(item.text(0), Qt::CaseInsensitive))
        return true;
    ShowMessage("You cannot rename or delete the group you belong to.");
    return false;
}

UserGroupNode ReadGroup(const QTreeWidgetItem& item, QStringList& ldapGroupNames)
{
    UserGroupNode group;
    group.name = item.text(0);
    if (IsLdapGroup(&item))
        ldapGroupNames += group.name;
    for (int index = 0; index < item.childCount(); ++index) {
        const QTreeWidgetItem* child = item.child(index);
        if (IsUser(child))
            group.members += child->text(0);
        else
            group.subGroups.push_back(ReadGroup(*child, ldapGroupNames));
    }
    return group;
}

} // namespace

UserTree::UserTree()
{
    SetImageList({LoadIcon(Icon::Folder), {}, LoadIcon(Icon::User), LoadIcon(Icon::Server)});
    setEditTriggers(NoEditTriggers);
}

void UserTree::Load(UserViewMode mode)
{
    DeleteAllTracked();
    viewMode = mode;
    edits = UserEdits::FromCurrent();
    modified = false;
    if (mode == UserViewMode::OwnGroupsOnly && !GetLDAPUserGroups(GetCurrentUserName()))
        return;
    Fill(nullptr, edits.groupRoot, OwnLdapGroups());
    topLevelItem(0)->setExpanded(true);
    setCurrentItem(topLevelItem(0));
}

void UserTree::Fill(QTreeWidgetItem* parent, const UserGroupNode& group, const QStringList& ownLdapGroups)
{
    const bool ownOnly = viewMode == UserViewMode::OwnGroupsOnly;
    const bool ldap = parent && edits.FindLdapGroup(group.name);
    if (ownOnly && ldap && !ownLdapGroups.contains(group.name, Qt::CaseInsensitive))
        return;
    QTreeWidgetItem* item = AddItem(parent, group.name, ldap ? USERTREE_IMAGE_LDAP_GROUP : USERTREE_IMAGE_GROUP);
    for (const UserGroupNode& subGroup : group.subGroups)
        Fill(item, subGroup, ownLdapGroups);
    for (const QString& member : ownOnly ? QStringList() : group.members)
        AddItem(item, member, USERTREE_IMAGE_USER);
}

void UserTree::RebuildGroupTree()
{
    QStringList ldapGroupNames;
    UserGroupNode root = ReadGroup(*topLevelItem(0), ldapGroupNames);
    edits.SetGroupTree(std::move(root), ldapGroupNames);
}

UserInfo* UserTree::SelectedUser()
{
    return IsUser(currentItem()) ? edits.FindUser(currentItem()->text(0)) : nullptr;
}

LDAPGroupInfo* UserTree::SelectedLdapGroup()
{
    return IsLdapGroup(currentItem()) ? edits.FindLdapGroup(currentItem()->text(0)) : nullptr;
}

RightsSelection UserTree::CollectSelection()
{
    if (!currentItem())
        return {};
    RebuildGroupTree();
    if (!currentItem()->parent())
        return {edits.users, edits.ldapGroups};
    if (const LDAPGroupInfo* group = SelectedLdapGroup())
        return {{}, {*group}};
    RightsSelection selection;
    for (const UserInfo* user : UsersBelow(*currentItem()))
        selection.users.push_back(*user);
    return selection;
}

/// For a user's own item, that user.
std::vector<UserInfo*> UserTree::UsersBelow(const QTreeWidgetItem& group)
{
    std::vector<UserInfo*> users;
    if (UserInfo* user = IsUser(&group) ? edits.FindUser(group.text(0)) : nullptr)
        users.push_back(user);
    for (int index = 0; index < group.childCount(); ++index)
        std::ranges::copy(UsersBelow(*group.child(index)), std::back_inserter(users));
    return users;
}

QTreeWidgetItem* UserTree::AddItem(QTreeWidgetItem* parent, const QString& name, Image image)
{
    QTreeWidgetItem* item = InsertItemImage(name, image, image, parent);
    SetItemBold(item, image != USERTREE_IMAGE_USER);
    return item;
}

void UserTree::AddAndSelect(QTreeWidgetItem* parent, const QString& name, Image image)
{
    QTreeWidgetItem* item = AddItem(parent, name, image);
    SortChildren(parent);
    parent->setExpanded(true);
    setCurrentItem(item);
    modified = true;
}

int UserTree::SortRank(const QTreeWidgetItem* item) const
{
    return IsUser(item) ? 2 : IsLdapGroup(item) ? 1 : 0;
}

void UserTree::OpenLoginSettings()
{
    const bool readOnly = viewMode != UserViewMode::Edit;
    if (IsEditingLabel())
        return;
    if (UserInfo* user = SelectedUser()) {
        if (DialogUserLoginSettings dialog(*user, edits, readOnly); dialog.DoModal() == IdOk && !readOnly) {
            *user = dialog.user;
            onUserEdited();
        }
    } else if (LDAPGroupInfo* group = SelectedLdapGroup()) {
        if (DialogLDAPLoginSettings dialog(*group, readOnly); dialog.DoModal() == IdOk)
            *group = dialog.group;
    }
}

void UserTree::OnLmInsertUser()
{
    QTreeWidgetItem* parent = currentItem();
    DialogUserLoginSettings dialog({}, edits, false);
    if (!parent || dialog.DoModal() != IdOk)
        return;
    dialog.user.activatedTime = GetLocalTimeSeconds();
    edits.users.push_back(dialog.user);
    AddAndSelect(parent, dialog.user.loginName, USERTREE_IMAGE_USER);
}

void UserTree::InsertGroup(Image image)
{
    QTreeWidgetItem* parent = currentItem();
    const auto name = ShowInputWindow({.caption = text::EnterUserGroupName, .maxLength = MaxGroupNameLength});
    if (!name || !parent || !CheckName(*name, image, parent, nullptr))
        return;
    if (image == USERTREE_IMAGE_LDAP_GROUP)
        edits.ldapGroups.emplace_back().name = *name;
    AddAndSelect(parent, *name, image);
}

bool UserTree::CheckName(const QString& name, Image image, const QTreeWidgetItem* parent,
                         const QTreeWidgetItem* renamed)
{
    if (!IsValidNameText(name) || !IsStorableGroupName(name)) {
        ShowMessage("Invalid name or identifier");
        return false;
    }
    TreeTextSearch search(*this);
    search.FindAll(name);
    // The file tells a directory group from a plain one by its name alone.
    const bool clashes = std::ranges::any_of(search.Found(), [&](const QTreeWidgetItem* other) {
        const bool otherKindOfGroup = image != USERTREE_IMAGE_USER && !IsUser(other) && KindOf(other) != image;
        return other != renamed && (other->parent() == parent || otherKindOfGroup);
    });
    const bool otherLogin =
        image == USERTREE_IMAGE_USER && !SameName(name, renamed->text(0)) && edits.IsLoginNameTaken(name);
    if (clashes || otherLogin)
        ShowMessage("Identifier already exists!");
    return !clashes && !otherLogin;
}

void UserTree::OnLmRemoveGroup()
{
    QTreeWidgetItem* item = currentItem();
    if (!item || !item->parent() || !MayModifyGroup(*item) ||
        AskQuestion(Format("Remove group < %s > ?", item->text(0))) != REQ_CONFIRMED)
        return;
    DeleteTrackedItem(item);
    RebuildGroupTree();
    modified = true;
    onSelectionChanged();
}

void UserTree::OnLmRemoveUser()
{
    if (!SelectedUser() || AskQuestion(Format("Remove user < %s > ?", currentItem()->text(0))) != REQ_CONFIRMED)
        return;
    DeleteTrackedItem(currentItem());
    RebuildGroupTree();
    modified = true;
    onSelectionChanged();
}

void UserTree::OnLmRenameGroup()
{
    QTreeWidgetItem* item = currentItem();
    if (!item || !MayModifyGroup(*item))
        return;
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    m_renamed = currentIndex();
    editItem(item);
    if (auto* editor = qobject_cast<QLineEdit*>(indexWidget(currentIndex()))) {
        editor->setMaxLength(MaxLabelLength(item));
        editor->selectAll();
    }
}

/// The text is judged once the editor has gone; a message would take the focus from it, and end the edit twice.
void UserTree::commitData(QWidget* editor)
{
    if (const auto* line = qobject_cast<QLineEdit*>(editor))
        m_editedLabel = line->text();
}

void UserTree::closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint)
{
    CDragDropTreeCtrl::closeEditor(editor, QAbstractItemDelegate::NoHint);
    const std::optional<QString> name = std::exchange(m_editedLabel, std::nullopt);
    QTreeWidgetItem* item = itemFromIndex(std::exchange(m_renamed, {}));
    if (name && item && *name != item->text(0) && CheckName(*name, KindOf(item), item->parent(), item))
        RunReported("UserTree::OnEndlabeledit", [&] { Rename(*item, *name); });
}

void UserTree::Rename(QTreeWidgetItem& item, const QString& name)
{
    if (UserInfo* user = IsUser(&item) ? edits.FindUser(item.text(0)) : nullptr) {
        if (SameName(user->loginName, edits.ownNewName.isEmpty() ? GetCurrentUserName() : edits.ownNewName))
            edits.ownNewName = name;
        user->loginName = name;
    } else if (LDAPGroupInfo* group = IsLdapGroup(&item) ? edits.FindLdapGroup(item.text(0)) : nullptr) {
        group->name = name;
    }
    item.setText(0, name);
}

const UserInfo* UserTree::ChooseSourceUser(const UserInfo* except)
{
    QStringList names;
    for (const UserInfo& user : edits.users) {
        if (&user != except)
            names += user.loginName;
    }
    const int chosen = RunSelectionWindow(names, CopyFromUserCaption);
    return chosen >= 0 ? edits.FindUser(names.value(chosen)) : nullptr;
}

void UserTree::OnLmCopySettingsToGroup()
{
    if (const UserInfo* source = currentItem() ? ChooseSourceUser(nullptr) : nullptr) {
        for (UserInfo* user : UsersBelow(*currentItem()))
            user->rights = source->rights;
    }
}

void UserTree::OnLmCopySettingsFromUser()
{
    UserInfo* user = SelectedUser();
    if (const UserInfo* source = user ? ChooseSourceUser(user) : nullptr) {
        user->rights = source->rights;
        onSelectionChanged();
    }
}

bool UserTree::CanDrag(QTreeWidgetItem*)
{
    return viewMode == UserViewMode::Edit;
}

bool UserTree::CanDropOn(QTreeWidgetItem* target, QTreeWidgetItem* dragged)
{
    // Two groups of one path could not be told apart as owners of a project.
    const QTreeWidgetItem* namesake = FindChildByText(*this, dragged->text(0), target);
    return IsPlainGroup(target) && (IsUser(dragged) || !namesake || IsUser(namesake));
}

void UserTree::OnItemDropped(QTreeWidgetItem* target, QTreeWidgetItem* oldParent, const QString& text, DropMode)
{
    edits.changeLog += Format("(Users) User/group <%s> moved to %s (%s)", text, target->text(0), oldParent->text(0));
    target->setExpanded(true);
    setCurrentItem(currentItem());
}

void UserTree::FillMenu(QMenu& menu, const QTreeWidgetItem& item)
{
    const auto offer = [&](bool offered, const char* caption, void (UserTree::*command)(),
                           const char* operation = "UserTree") {
        if (offered)
            menu.addAction(caption, this, [=, this] { RunReported(operation, [&] { (this->*command)(); }); });
    };
    if (IsUser(&item)) {
        offer(true, CopyFromUserCaption, &UserTree::OnLmCopySettingsFromUser);
        offer(!SameName(item.text(0), GetCurrentUserName()), "&Remove user", &UserTree::OnLmRemoveUser);
        return;
    }
    const bool plain = IsPlainGroup(&item);
    offer(plain, "Insert &User...", &UserTree::OnLmInsertUser, "UserTree::OnLmInsertUser");
    offer(plain, "Insert &Group...", &UserTree::OnLmInsertGroup);
    offer(item.parent() && item.childCount() == 0, "&Remove Group...", &UserTree::OnLmRemoveGroup);
    offer(true, "Rename Group...", &UserTree::OnLmRenameGroup);
    offer(plain, "Copy settings to group...", &UserTree::OnLmCopySettingsToGroup);
    offer(plain && !(item.parent() && IsUser(item.child(0))), "Insert LDAP-Group...", &UserTree::OnLmInsertLdapGroup);
}

void UserTree::contextMenuEvent(QContextMenuEvent* event)
{
    QTreeWidgetItem* item = event->reason() == QContextMenuEvent::Keyboard ? currentItem() : itemAt(event->pos());
    if (viewMode != UserViewMode::Edit || !item)
        return;
    setCurrentItem(item);
    auto* menu = new CTitleMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    FillMenu(*menu, *item);
    ApplyPopupMenuReplacements(*menu);
    menu->AddTitle(LoadResourceText(text::Options));
    menu->popup(event->globalPos());
}

void UserTree::mouseDoubleClickEvent(QMouseEvent* event)
{
    QTreeWidgetItem* item = ItemAtLabel(event->position().toPoint());
    if (event->button() != Qt::LeftButton || !item || IsPlainGroup(item)) {
        CDragDropTreeCtrl::mouseDoubleClickEvent(event);
        return;
    }
    setCurrentItem(item);
    Guarded("UserTree::OnLButtonDblClk", [this] { OpenLoginSettings(); });
}

void UserTree::currentChanged(const QModelIndex& current, const QModelIndex& previous)
{
    CDragDropTreeCtrl::currentChanged(current, previous);
    onSelectionChanged();
}
