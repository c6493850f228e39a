#pragma once

#include "common/numbers/bit_buffer.h"
#include "toolkit/menus/command_set.h"
#include "toolkit/trees/drag_drop_tree_ctrl.h"

#include <functional>
#include <span>

class CProject;
struct ChannelGroup;

enum class GroupTreeKind {
    Editing,   ///< labels, drag and drop, a context menu
    Selecting, ///< check boxes, which are the owner's choice of channels
};

/// The tree of a project's channel groups. Channels are named by their 0-based positions. GUI thread only.
class GroupManager : public CDragDropTreeCtrl {
public:
    enum Command : CommandId {
        InsertGroup = 33034,
        InsertChannels = 33035,
        RemoveGroup = 33036,
        RemoveChannels = 33038,
        RemoveChannel = 33039,
        RemoveAllChannels = 33040,
        Rename = 33104,
    };

    /// Empty until it is filled. The project must outlive it.
    GroupManager(CProject& project, GroupTreeKind kind, QWidget* parent = nullptr);

    /// Shows the project's groups anew, with the root expanded and selected and all channels chosen. Tells nobody.
    void Fill();
    QString FormatChannelLabel(int channelNumber) const;
    /// After the project's label flags have changed.
    void RefreshChannelLabels();

    // Editing
    /// Replaces the project's groups by the tree.
    void SaveToProject();
    bool IsEditingLabel() const { return state() == EditingState; }
    /// Those of the context menu. They act on the selected item.
    CommandSet& Commands() { return m_commands; }

    // Selecting
    /// A bit for each channel of the project, listed or not.
    const BitBuffer& Selection() const { return m_selection; }
    /// With `emptyWhenAll` an empty list stands for all channels. Also right while the tree is yet to be filled with
    /// channels that were inserted or removed.
    std::vector<int> GetSelectedChannels(bool emptyWhenAll = false) const;
    /// Chooses these channels only, also those that the tree does not list.
    void CheckChannels(std::span<const int> positions);
    /// The labels below the root, separated by tabs; empty for the root.
    QString GetSelectedItemPath() const;
    /// The same, but empty while all channels are chosen, since the item alone would bring back only its own.
    QString GetChosenItemPath() const;
    /// Selects the item and chooses its channels. False, with nothing changed, for an empty or unknown path.
    bool SelectItemByPath(const QString& path);
    /// `Fill`, then a stored choice: the item of the path, and the channels if the project has any of them.
    void FillWithChoice(const QString& path, std::vector<int> positions);

    void SortChildren(QTreeWidgetItem* parent) override;

    /// Called whenever the chosen channels may have changed.
    std::function<void()> onSelectionChanged;
    /// Also lists math channels without a formula. Set it before filling.
    bool listAllChannels = false;
    bool modified = false;

protected:
    void OnItemsChecked(const TreeItems& items, TreeCheck state) override;
    bool PrepareDrop(QTreeWidgetItem* target, QTreeWidgetItem* dragged, int& position) override;
    bool CanDropOn(QTreeWidgetItem* target, QTreeWidgetItem* dragged) override;
    bool CanDrag(QTreeWidgetItem* item) override;
    void AfterItemCopied(QTreeWidgetItem* copy, QTreeWidgetItem* source, DropMode mode) override;
    DropMode GetDropMode() override;
    void OnItemDropped(QTreeWidgetItem* target, QTreeWidgetItem* oldParent, const QString& text,
                       DropMode mode) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void commitData(QWidget* editor) override;
    bool edit(const QModelIndex& index, EditTrigger trigger, QEvent* event) override;

private:
    void FillGroup(QTreeWidgetItem* parent, const ChannelGroup& group);
    QTreeWidgetItem* InsertGroupItem(QTreeWidgetItem* parent, const QString& name);
    QTreeWidgetItem* InsertChannelItem(QTreeWidgetItem* parent, int position);
    ChannelGroup SaveGroup(const QTreeWidgetItem& item) const;
    void PublishSelection(std::span<const int> furtherPositions = {});

    void AddEditingCommands();
    void OnInsertGroup(QTreeWidgetItem& group);
    void OnInsertChannels(QTreeWidgetItem& group);
    void OnRemoveChannels(QTreeWidgetItem& group);
    void RemoveChannelItems(QTreeWidgetItem& group, const std::function<bool(int position)>& isMeant);

    CProject& m_project;
    const GroupTreeKind m_kind;
    BitBuffer m_selection;
    std::vector<int> m_channelIds; ///< of the channels with which it was filled
    CommandSet m_commands;
};

/// Lets the user tick channels in the tree of groups. One byte for each channel: 1 if it was chosen, all 0 after
/// Cancel.
std::vector<std::uint8_t> SelectChannelsByGroup(CProject& project);
