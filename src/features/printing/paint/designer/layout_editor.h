#pragma once

#include "common/undo_history.h"
#include "features/printing/paint/designer/page_geometry.h"

#include <optional>

/// The items that were copied, for all designers. GUI thread only.
std::vector<LayoutItem>& LayoutClipboard();

/// The layout of a designer, with its selection and its history. Every change is one undo step. GUI thread only.
class LayoutEditor {
public:
    LayoutEditor();

    PageGeometry Geometry() const { return {layout, zoom, clientWidth}; }
    /// Undo leads back to the layout before a new one, but not to that before a loaded one.
    void TakeNew(Layout fresh);
    void TakeLoaded(Layout loaded);
    /// After `layout` was changed. Does nothing when it was not.
    void RecordHistory();
    bool CanUndo() const { return m_history.CanUndo(); }
    bool CanRedo() const { return m_history.CanRedo(); }
    void HistoryBack();
    void HistoryNext();

    // Either one item is selected, or several are marked.
    LayoutItem* SingleItem();
    bool IsMultiSelect() const;
    bool IsSelected(const LayoutItem& item) const;
    std::vector<LayoutItem*> SelectedItems();
    /// -1 clears the selection.
    void Select(int index);
    /// Those of the current page that lie wholly in the band, or all of it.
    void Mark(const std::optional<Rect>& band);
    /// In pixels, around all that is selected.
    std::optional<Rect> SelectionRect();

    void ShowPage(int page);
    void InsertPage(int page);
    void RemoveCurrentPage();
    /// By 0-based indexes: the page goes before `to`, which may be the page count.
    void MovePage(int from, int to);
    /// After the page has got another size.
    void FitItemsToPage();

    /// Puts a new item on the current page, at that place in pixels, and selects it.
    void AddItem(LayoutItem item, Rect rect);
    /// By grid steps.
    void MoveSelection(int stepsRight, int stepsDown);
    /// Takes the selection to that place in pixels. A single item takes its size too.
    void PlaceSelection(Rect rect);
    void MoveItemTo(int index);
    void Duplicate();
    void DeleteSelection();
    void CopyToItemBuffer();
    /// The copies go below their originals.
    void PasteFromClipboard();
    /// The copies go beside originals of this page, and else keep their place.
    void PasteFromItemBuffer();

    Layout layout;
    int currentPage = 1;
    bool modified = false;
    double zoom = 1;
    int clientWidth = 0;

private:
    struct Snapshot {
        Layout layout;
        int page; ///< on which the change was made
    };

    void Restore(int page);
    void MoveBelow(LayoutItem& item) const;
    void AppendCopies(std::vector<LayoutItem> copies);

    UndoHistory<Snapshot> m_history;
};
