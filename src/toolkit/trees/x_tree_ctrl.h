#pragma once

#include "common/flags.h"

#include <QTreeWidget>

#include <cstdint>
#include <vector>

using TreeItems = std::vector<QTreeWidgetItem*>;

enum class TreeCheck {
    None = -1, ///< No check box.
    Unchecked = 0,
    Checked = 1,
    Mixed = 2,
    Locked = 3, ///< Never changed by the tree; counts as unchecked.
};

enum class TreeOption : std::uint32_t {
    RootWithoutCheck = 0x1,
    ReadOnly = 0x2,              ///< Clicks on check boxes and labels are ignored.
    ChecksIgnoreSelection = 0x4, ///< Only the boxes themselves change the checks.
};

enum class MultiSelectKey : std::uint32_t {
    Shift = 0x1,
    Control = 0x2
};

/// The program's tree. Parents derive their check state from their children, and the checks follow the user's
/// selection, whether or not the boxes are shown. Qt::UserRole of column 0 is the item data.
/// User-interface thread only.
class XTreeCtrl : public QTreeWidget {
public:
    static constexpr int NoImage = -1;
    /// Insert position.
    static constexpr int Last = -1;

    explicit XTreeCtrl(QWidget* parent = nullptr);

    /// What the items' image indexes refer to.
    void SetImageList(const QList<QIcon>& images);
    /// Items inserted afterwards start unchecked; earlier ones show a box once they get a state.
    void ShowCheckBoxes(bool show);

    /// A null parent is the top level.
    QTreeWidgetItem* InsertItemText(const QString& text, QTreeWidgetItem* parent = nullptr, int position = Last);
    QTreeWidgetItem* InsertItemImage(const QString& text, int image, int selectedImage,
                                     QTreeWidgetItem* parent = nullptr, int position = Last);
    /// Deletes the item with its subtree.
    void DeleteTrackedItem(QTreeWidgetItem* item);
    void DeleteAllTracked();

    static void SetItemImage(QTreeWidgetItem* item, int image, int selectedImage);
    static int GetItemImage(const QTreeWidgetItem* item);
    static int GetSelectedItemImage(const QTreeWidgetItem* item);
    static void SetItemBold(QTreeWidgetItem* item, bool bold);
    static bool IsItemBold(const QTreeWidgetItem* item);

    static TreeCheck GetCheckState(const QTreeWidgetItem* item);
    void SetCheckState(QTreeWidgetItem* item, TreeCheck state);
    /// Appends the descendants to `changed`, if given.
    void SetCheckStateRecursive(QTreeWidgetItem* item, TreeCheck state, TreeItems* changed = nullptr);
    /// Derives the state of every parent anew; returns that of the top level as a whole.
    TreeCheck UpdateCheckStates();
    /// What a click on the item's box does.
    void ApplyCheckClick(QTreeWidgetItem* item, TreeCheck state);

    static QString GetItemPath(const QTreeWidgetItem* item, QChar separator, bool includeRoot);
    static bool IsAncestor(const QTreeWidgetItem* item, const QTreeWidgetItem* candidate);
    /// Without children and not bold.
    virtual bool IsLeafItem(const QTreeWidgetItem* item) const;
    /// By SortRank, then by text.
    virtual void SortChildren(QTreeWidgetItem* parent);
    /// Items with image 0 come first.
    virtual int SortRank(const QTreeWidgetItem* item) const { return GetItemImage(item) != 0; }

    /// Where the item's check box is, in the viewport; empty when it shows none.
    QRect CheckBoxRect(const QTreeWidgetItem* item) const;

    Flags<TreeOption> options;
    /// Empty: single selection.
    Flags<MultiSelectKey> multiSelectionKeys;
    /// False freezes all check states.
    bool checkBoxesOn = true;

protected:
    /// A click or a selection has set these items to `state`.
    virtual void OnItemsChecked(const TreeItems& /*items*/, TreeCheck /*state*/) {}
    /// The current item is changing, by the user or the program. Either may be null.
    virtual void OnSelChangingHook(QTreeWidgetItem* /*oldItem*/, QTreeWidgetItem* /*newItem*/) {}
    /// The user has changed the selection or (with a null `oldItem`) a check box.
    virtual void OnCheckChanged(QTreeWidgetItem* /*oldItem*/, QTreeWidgetItem* /*newItem*/) {}

    /// The item whose image or label is under the point.
    QTreeWidgetItem* ItemAtLabel(QPoint point) const;
    /// A press on a highlighted item takes effect at the release, unless this is called in between.
    void CancelPendingSelection() { m_pendingSelection = QPersistentModelIndex(); }

    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index, const QEvent* event) const override;

private:
    class Delegate;

    bool SwallowClick(const QMouseEvent& event);
    void ToggleCheck(QTreeWidgetItem* item);
    void SetAllCheckStates(TreeCheck state, TreeItems* changed = nullptr);
    TreeCheck DeriveFromChildren(QTreeWidgetItem* parent);
    void SelectByUser(QTreeWidgetItem* oldItem, QTreeWidgetItem* newItem, Qt::KeyboardModifiers modifiers);
    TreeItems SiblingRangeTo(QTreeWidgetItem* item);

    Delegate* m_delegate;
    QList<QIcon> m_images;
    bool m_showCheckBoxes = false;
    QPersistentModelIndex m_pendingSelection;
};
