#pragma once

#include "common/undo_history.h"
#include "engine/project/model/settings/screen_design.h"

#include <QLine>
#include <QRect>

#include <functional>
#include <optional>

/// An undo snapshot. Pages are not part of it.
struct SWHistoryInfo {
    int selectedItem = -1;
    std::vector<SWItemInfo> items;
};

/// Normalised, also for a line.
QRect ItemRect(const SWItemInfo& item);
QLine ItemLine(const SWItemInfo& item);
void SetItemLine(SWItemInfo& item, const QLine& line);
/// With the presets of its type.
SWItemInfo MakeNewItem(SWItemType type, const QRect& rect, int page);

/// A copy of a project's screens while it is edited: selection, changes, pages and undo. It asks nothing and draws
/// nothing. Either one item is selected, or any number of the current page's are members of a multi-selection.
class DesignEditor {
public:
    static constexpr int NoItem = -1;

    /// Gives a design without pages its first one. The clipboard stays.
    void Begin(ScreenDesign design);
    void Clear();

    const ScreenDesign& Design() const { return m_design; }
    int CurrentPage() const { return m_currentPage; }
    bool IsModified() const { return m_modified; }
    /// For an item whose size comes from its picture; no change of the user's.
    void TakeSize(int index, QSize size);

    // Selection
    int SelectedIndex() const { return m_selectedItem; }
    /// Null without a single selection.
    const SWItemInfo* SelectedItem() const;
    bool HasMultiSelection() const;
    bool HasSelection() const { return SelectedItem() || HasMultiSelection(); }
    QRect MultiSelectionRect() const;
    void Select(int index);
    /// A single selection becomes the first member.
    void ToggleMember(int index);
    /// The unlocked items of the page that lie wholly inside, or all of them.
    void SelectWithin(const std::optional<QRect>& band);

    // Changes
    void AddItem(SWItemInfo item);
    void ReplaceSelectedItem(SWItemInfo item);
    /// Locked items stay.
    void MoveSelection(QPoint distance, bool undoable);
    void CopyItem();
    void DeleteItem();
    void ToggleLock();
    /// `choose` gives the item's new place among those of its page.
    void SetZPosition(const std::function<int(int place, int count)>& choose);
    void CopyToClipboard();
    bool CanPaste() const { return !m_clipboard.empty(); }
    /// Items from a project with more channels go to the first.
    void PasteFromClipboard(int channelCount);

    // Pages. Showing another one starts the history anew.
    void SelectPage(int page);
    void InsertPage(int page);
    void DeletePage();
    void MovePage(int from, int to);
    void ConfigurePage(const QString& title, bool jumpPage);

    bool CanGoBack() const { return m_history.CanUndo(); }
    bool CanGoNext() const { return m_history.CanRedo(); }
    void HistoryBack();
    void HistoryNext();

private:
    std::vector<SWItemInfo> SelectedItems() const;
    bool IsSelected(int index) const { return index == m_selectedItem || m_design.items[index].selected; }
    void Append(std::vector<SWItemInfo> items);
    void BeginStep();
    void NoteChange();
    void RecordHistory();
    void Step(void (UndoHistory<SWHistoryInfo>::*step)());

    ScreenDesign m_design;
    int m_currentPage = 0;
    int m_selectedItem = NoItem;
    bool m_modified = false;
    std::vector<SWItemInfo> m_clipboard;
    UndoHistory<SWHistoryInfo> m_history;
    bool m_hasUnrecorded = false; ///< changes without a state in the history
};
