#pragma once

#include "engine/settings/users/rights.h"
#include "toolkit/trees/x_tree_ctrl.h"

#include <functional>

/// The catalogue of rights, with a check box for each right and folder. GUI thread only.
class UserFunctionTree : public XTreeCtrl {
public:
    UserFunctionTree();

    void ShowRights(const std::vector<Right>& rights);
    /// The ticked rights, followed by those of `before` that the catalogue lacks.
    std::vector<Right> CheckedRights(const std::vector<Right>& before) const;
    /// Null for a right that the catalogue lacks.
    QTreeWidgetItem* ItemOf(Right right) const;

    /// The user has changed a check box.
    std::function<void()> onRightsChanged;

protected:
    void OnCheckChanged(QTreeWidgetItem* oldItem, QTreeWidgetItem* newItem) override;

private:
    QTreeWidgetItem* FolderOf(const QString& path);

    std::vector<std::pair<Right, QTreeWidgetItem*>> m_rightItems;
};
