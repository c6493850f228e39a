#include "features/printing/paint/designer/layout_editor.h"

#include "common/numbers/numeric.h"
#include "toolkit/paint/di_bitmap.h"

#include <algorithm>

namespace {

constexpr double PasteOffset = 10;
constexpr int PixelsInsideEdge = 20;

/// What an undo step is about.
Layout ContentOf(Layout layout)
{
    layout.fileName.clear();
    layout.selectedItem = -1;
    for (LayoutItem& item : layout.items)
        item.selected = false;
    return layout;
}

/// A text's size and a legend's rows follow from their fonts.
void FitToFont(const PageGeometry& geometry, LayoutItem& item)
{
    if (item.type == LayoutItemType::Legend)
        item.legendRows = geometry.LegendRows(item);
    if (!item.IsText())
        return;
    LayoutItem sized;
    geometry.ScreenToItem(geometry.ShownRect(item), sized);
    item.right = sized.right;
    item.bottom = sized.bottom;
}

Rect Normalized(const Rect& rect)
{
    return {std::min(rect.left, rect.right), std::min(rect.top, rect.bottom), std::max(rect.left, rect.right),
            std::max(rect.top, rect.bottom)};
}

Rect United(const Rect& a, const Rect& b)
{
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

} // namespace

std::vector<LayoutItem>& LayoutClipboard()
{
    static std::vector<LayoutItem> items;
    return items;
}

LayoutEditor::LayoutEditor()
{
    m_history.Add({layout, currentPage});
}

void LayoutEditor::TakeNew(Layout fresh)
{
    layout = std::move(fresh);
    if (layout.pages.empty())
        layout.pages.emplace_back();
    for (LayoutItem& item : layout.items)
        item.page = layout.PageCount() == 1 ? 1 : item.page;
    ShowPage(1);
    m_history.Add({layout, currentPage});
    modified = false;
}

void LayoutEditor::TakeLoaded(Layout loaded)
{
    m_history.Clear();
    TakeNew(std::move(loaded));
}

void LayoutEditor::RecordHistory()
{
    if (ContentOf(layout) == ContentOf(m_history.Current().layout))
        return;
    for (LayoutItem& item : layout.items) {
        if (item.page == currentPage)
            FitToFont(Geometry(), item);
    }
    m_history.Add({layout, currentPage});
    modified = true;
}

void LayoutEditor::HistoryBack()
{
    if (!CanUndo())
        return;
    const int page = m_history.Current().page;
    m_history.Undo();
    Restore(page);
}

void LayoutEditor::HistoryNext()
{
    if (!CanRedo())
        return;
    m_history.Redo();
    Restore(m_history.Current().page);
}

/// The file name stays, or Save would overwrite the file that an earlier step came from.
void LayoutEditor::Restore(int page)
{
    const QString fileName = layout.fileName;
    layout = m_history.Current().layout;
    layout.fileName = fileName;
    currentPage = std::min(page, layout.PageCount());
    if (currentPage != m_history.Current().page)
        Select(-1);
    modified = true;
}

LayoutItem* LayoutEditor::SingleItem()
{
    return layout.selectedItem >= 0 ? &layout.items.at(layout.selectedItem) : nullptr;
}

bool LayoutEditor::IsMultiSelect() const
{
    return std::ranges::any_of(layout.items, &LayoutItem::selected);
}

bool LayoutEditor::IsSelected(const LayoutItem& item) const
{
    return item.selected || &item - layout.items.data() == layout.selectedItem;
}

std::vector<LayoutItem*> LayoutEditor::SelectedItems()
{
    std::vector<LayoutItem*> selected;
    for (LayoutItem& item : layout.items) {
        if (IsSelected(item))
            selected.push_back(&item);
    }
    return selected;
}

void LayoutEditor::Select(int index)
{
    layout.selectedItem = index;
    for (LayoutItem& item : layout.items)
        item.selected = false;
}

void LayoutEditor::Mark(const std::optional<Rect>& band)
{
    layout.selectedItem = -1;
    for (LayoutItem& item : layout.items)
        item.selected =
            item.page == currentPage && (!band || United(*band, Normalized(Geometry().ShownRect(item))) == *band);
}

std::optional<Rect> LayoutEditor::SelectionRect()
{
    std::optional<Rect> around;
    for (const LayoutItem* item : SelectedItems()) {
        const Rect rect = Normalized(Geometry().ShownRect(*item));
        around = United(around.value_or(rect), rect);
    }
    return around;
}

void LayoutEditor::ShowPage(int page)
{
    currentPage = std::clamp(page, 1, layout.PageCount());
    Select(-1);
}

void LayoutEditor::InsertPage(int page)
{
    layout.pages.emplace(layout.pages.begin() + page - 1);
    for (LayoutItem& item : layout.items)
        item.page += item.page >= page;
    ShowPage(page);
    RecordHistory();
}

void LayoutEditor::RemoveCurrentPage()
{
    std::erase_if(layout.items, [this](const LayoutItem& item) { return item.page == currentPage; });
    for (LayoutItem& item : layout.items)
        item.page -= item.page > currentPage;
    layout.pages.erase(layout.pages.begin() + currentPage - 1);
    ShowPage(currentPage);
    RecordHistory();
}

void LayoutEditor::MovePage(int from, int to)
{
    if (from < 0 || from >= layout.PageCount() || to < 0 || to > layout.PageCount() || from == to)
        return;
    const int oldPage = from + 1;
    const int newPage = from < to ? to : to + 1;
    for (LayoutItem& item : layout.items) {
        if (item.page == oldPage)
            item.page = newPage;
        else if (item.page >= std::min(oldPage, newPage) && item.page <= std::max(oldPage, newPage))
            item.page += from < to ? -1 : 1;
    }
    const LVPageInfo moved = layout.pages[from];
    layout.pages.erase(layout.pages.begin() + from);
    layout.pages.insert(layout.pages.begin() + newPage - 1, moved);
    ShowPage(newPage);
    RecordHistory();
}

void LayoutEditor::FitItemsToPage()
{
    const double width = layout.pageWidth;
    const double height = layout.pageHeight;
    for (LayoutItem& item : layout.items) {
        const bool isCut = item.IsFrame() || item.type == LayoutItemType::Legend;
        if (isCut ? item.left >= width || item.top >= height : item.left > width && item.top > height)
            item.MoveBy(-item.left, -item.top);
        if (isCut) {
            item.right = std::min(item.right, width);
            item.bottom = std::min(item.bottom, height);
            continue;
        }
        item.MoveBy(std::min(width - std::max(item.left, item.right), 0.0),
                    std::min(height - std::max(item.top, item.bottom), 0.0));
        item.MoveBy(std::max(-item.left, 0.0), std::max(-item.top, 0.0));
    }
}

void LayoutEditor::AddItem(LayoutItem item, Rect rect)
{
    const Rect page = Geometry().pageRect;
    rect = rect.Translated(rect.left > page.right ? page.right - PixelsInsideEdge - rect.right : 0,
                           rect.top > page.bottom ? page.bottom - PixelsInsideEdge - rect.bottom : 0);
    Geometry().ScreenToItem(rect.Translated(std::max(page.left - rect.left, 0), std::max(page.top - rect.top, 0)),
                            item);

    const auto lastFrame = std::find_if(layout.items.rbegin(), layout.items.rend(), std::mem_fn(&LayoutItem::IsFrame));
    if (item.IsFrame() && layout.frameMode == FrameMode::Classic && lastFrame != layout.items.rend()) {
        item.right = item.left + lastFrame->Width();
        item.MoveBy(std::min(layout.pageWidth - item.right, 0.0), 0);
    }
    AppendCopies({item});
}

void LayoutEditor::MoveSelection(int stepsRight, int stepsDown)
{
    for (LayoutItem* item : SelectedItems())
        item->MoveBy(stepsRight * layout.gridX, stepsDown * layout.gridY);
    RecordHistory();
}

void LayoutEditor::PlaceSelection(Rect rect)
{
    const PageGeometry geometry = Geometry();
    if (LayoutItem* item = SingleItem()) {
        if (item->image && item->aspectOn)
            rect.bottom = rect.top + TruncateToInt(rect.Width() / item->image->Aspect());
        geometry.ScreenToItem(rect, *item);
    } else if (const std::optional<Rect> before = SelectionRect()) {
        for (LayoutItem* marked : SelectedItems())
            geometry.ScreenToItem(
                geometry.ItemToScreen(*marked).Translated(rect.left - before->left, rect.top - before->top), *marked);
    }
    RecordHistory();
}

void LayoutEditor::MoveItemTo(int index)
{
    const LayoutItem item = *SingleItem();
    layout.items.erase(layout.items.begin() + layout.selectedItem);
    layout.items.insert(layout.items.begin() + index, item);
    Select(index);
    RecordHistory();
}

void LayoutEditor::MoveBelow(LayoutItem& item) const
{
    const int step = layout.gridY != 0 ? layout.copyOffset / layout.gridY * layout.gridY : layout.copyOffset;
    item.MoveBy(0, item.top + layout.copyOffset >= layout.pageHeight ? -item.top : step);
    const PageGeometry geometry = Geometry();
    geometry.ScreenToItem(geometry.SnapToGrid(geometry.ItemToScreen(item)), item);
}

/// On the current page, where they become the selection.
void LayoutEditor::AppendCopies(std::vector<LayoutItem> copies)
{
    if (copies.empty())
        return;
    Select(copies.size() == 1 ? static_cast<int>(layout.items.size()) : -1);
    for (LayoutItem& copy : copies) {
        copy.page = currentPage;
        copy.selected = copies.size() > 1;
        layout.items.push_back(copy);
    }
    RecordHistory();
}

void LayoutEditor::Duplicate()
{
    std::vector<LayoutItem> copies;
    for (const LayoutItem* item : SelectedItems()) {
        if (!item->IsFrame())
            MoveBelow(copies.emplace_back(*item));
    }
    AppendCopies(copies);
}

void LayoutEditor::DeleteSelection()
{
    if (LayoutItem* item = SingleItem())
        item->selected = true;
    std::erase_if(layout.items, std::mem_fn(&LayoutItem::selected));
    Select(-1);
    RecordHistory();
}

void LayoutEditor::CopyToItemBuffer()
{
    LayoutClipboard().clear();
    for (const LayoutItem* item : SelectedItems())
        LayoutClipboard().push_back(*item);
}

void LayoutEditor::PasteFromClipboard()
{
    std::vector<LayoutItem> copies = LayoutClipboard();
    for (LayoutItem& copy : copies)
        MoveBelow(copy);
    AppendCopies(copies);
}

void LayoutEditor::PasteFromItemBuffer()
{
    std::vector<LayoutItem> copies = LayoutClipboard();
    for (LayoutItem& copy : copies) {
        if (copy.page == currentPage)
            copy.MoveBy(PasteOffset, PasteOffset);
    }
    AppendCopies(copies);
}
