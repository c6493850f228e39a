#include "features/user_admin/ui/users/user_function_tree.h"

#include "toolkit/style/icons.h"

#include <algorithm>

namespace {

constexpr int FolderImage = 0;
constexpr int RightImage = 1;

} // namespace

UserFunctionTree::UserFunctionTree()
{
    SetImageList({LoadIcon(Icon::Folder), LoadIcon(Icon::Unlocked)});
    ShowCheckBoxes(true);
    options.Set(TreeOption::ChecksIgnoreSelection);
    for (const UserRightsNameInfo& right : UserRightsNames())
        m_rightItems.emplace_back(right.rightId,
                                  InsertItemImage(right.name, RightImage, RightImage, FolderOf(right.path)));
}

void UserFunctionTree::ShowRights(const std::vector<Right>& rights)
{
    for (const auto& [right, item] : m_rightItems)
        SetCheckState(item, std::ranges::count(rights, right) > 0 ? TreeCheck::Checked : TreeCheck::Unchecked);
    UpdateCheckStates();
}

std::vector<Right> UserFunctionTree::CheckedRights(const std::vector<Right>& before) const
{
    std::vector<Right> rights;
    for (const auto& [right, item] : m_rightItems) {
        if (GetCheckState(item) == TreeCheck::Checked)
            rights.push_back(right);
    }
    std::ranges::copy_if(before, std::back_inserter(rights), [](Right right) { return !FindRightName(right); });
    return rights;
}

QTreeWidgetItem* UserFunctionTree::ItemOf(Right right) const
{
    const auto found = std::ranges::find_if(m_rightItems, [right](const auto& entry) { return entry.first == right; });
    return found == m_rightItems.end() ? nullptr : found->second;
}

void UserFunctionTree::OnCheckChanged(QTreeWidgetItem*, QTreeWidgetItem*)
{
    if (onRightsChanged)
        onRightsChanged();
}

/// The catalogue is in tree order, so a folder that exists already is the last of its parent's children.
QTreeWidgetItem* UserFunctionTree::FolderOf(const QString& path)
{
    QTreeWidgetItem* folder = invisibleRootItem();
    for (const QString& name : path.split('\\')) {
        QTreeWidgetItem* last = folder->child(folder->childCount() - 1);
        if (!last || GetItemImage(last) != FolderImage || last->text(0) != name) {
            last = InsertItemImage(name, FolderImage, FolderImage, folder);
            SetItemBold(last, true);
        }
        folder = last;
    }
    return folder;
}
