#pragma once

#include "engine/settings/users/admin/rights_report.h"
#include "engine/settings/users/admin/user_edits.h"
#include "toolkit/trees/drag_drop_tree_ctrl.h"

#include <functional>

class QMenu;

enum class UserViewMode {
    Edit,
    DisplayOnly,
    OwnGroupsOnly, ///< for somebody without the right to the page: no users, and only his own directory groups
};

/// The groups, users and directory groups, and the commands that change them in `edits`. GUI thread only.
class UserTree : public CDragDropTreeCtrl {
public:
    /// An item's image tells what it is.
    enum Image {
        USERTREE_IMAGE_GROUP = 0,
        USERTREE_IMAGE_USER = 2,
        USERTREE_IMAGE_LDAP_GROUP = 3,
    };

    UserTree();

    /// Starts anew from the records in force.
    void Load(UserViewMode mode);
    /// Brings the group tree of `edits` up to date with the items.
    void RebuildGroupTree();

    /// The working record of the selected item; null when it is of another kind.
    UserInfo* SelectedUser();
    LDAPGroupInfo* SelectedLdapGroup();
    /// The selected user or directory group, the users below a group, or everything below the root.
    RightsSelection CollectSelection();

    bool IsEditingLabel() const { return state() == EditingState; }

    // These act on the selected item.
    void OpenLoginSettings();
    void OnLmInsertUser();
    void OnLmInsertGroup() { InsertGroup(USERTREE_IMAGE_GROUP); }
    void OnLmInsertLdapGroup() { InsertGroup(USERTREE_IMAGE_LDAP_GROUP); }
    void OnLmRemoveGroup();
    void OnLmRemoveUser();
    void OnLmRenameGroup();
    void OnLmCopySettingsToGroup();
    void OnLmCopySettingsFromUser();

    int SortRank(const QTreeWidgetItem* item) const override;

    UserEdits edits;
    UserViewMode viewMode = UserViewMode::DisplayOnly;
    /// Something was inserted or removed.
    bool modified = false;
    /// The selection, or the selected record, has changed.
    std::function<void()> onSelectionChanged = [] {};
    /// The settings of a user were confirmed.
    std::function<void()> onUserEdited = [] {};

protected:
    bool CanDrag(QTreeWidgetItem* item) override;
    bool CanDropOn(QTreeWidgetItem* target, QTreeWidgetItem* dragged) override;
    void OnItemDropped(QTreeWidgetItem* target, QTreeWidgetItem* oldParent, const QString& text,
                       DropMode mode) override;

    void contextMenuEvent(QContextMenuEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void commitData(QWidget* editor) override;
    void closeEditor(QWidget* editor, QAbstractItemDelegate::EndEditHint hint) override;

private:
    QTreeWidgetItem* AddItem(QTreeWidgetItem* parent, const QString& name, Image image);
    void AddAndSelect(QTreeWidgetItem* parent, const QString& name, Image image);
    void Fill(QTreeWidgetItem* parent, const UserGroupNode& group, const QStringList& ownLdapGroups);
    void FillMenu(QMenu& menu, const QTreeWidgetItem& item);
    void InsertGroup(Image image);
    void Rename(QTreeWidgetItem& item, const QString& name);
    bool CheckName(const QString& name, Image image, const QTreeWidgetItem* parent, const QTreeWidgetItem* renamed);
    std::vector<UserInfo*> UsersBelow(const QTreeWidgetItem& group);
    const UserInfo* ChooseSourceUser(const UserInfo* except);

    QPersistentModelIndex m_renamed;
    std::optional<QString> m_editedLabel;
};
