#include "features/printing/ui/designer/layout_view.h"

#include "common/files/paths.h"
#include "common/files/texts.h"
#include "common/format.h"
#include "common/system/manual.h"
#include "common/texts.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/user_access.h"
#include "features/printing/paint/layout_file.h"
#include "features/printing/texts.h"
#include "features/printing/ui/designer/item_dialogs.h"
#include "features/printing/ui/designer/layout_setup_dialog.h"
#include "features/printing/ui/layout_selection.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/paint/di_bitmap.h"
#include "toolkit/paint/fonts.h"
#include "workbench/dialogs/font_choice.h"
#include "workbench/dialogs/z_position_dialog.h"
#include "workbench/texts.h"

#include <QScrollArea>

namespace {

constexpr int MostInputFields = 30;
constexpr int TenthsPerPoint = 10;

bool HasFont(const LayoutItem& item)
{
    return item.IsText() || item.IsFrame() || item.type == LayoutItemType::Legend;
}

} // namespace

LayoutView::LayoutView() : m_canvas(new LayoutCanvas(m_editor, [this] { Refresh(); }))
{
    Scroller().setWidgetResizable(true);
    SetCanvas(*m_canvas);
    HandleFileCommands();
    HandleInsertCommands();
    HandleItemCommands();
}

void LayoutView::HandleFileCommands()
{
    const Layout& layout = m_editor.layout;
    // After an automatic logout the designer is still there for the next user.
    const auto canSave = [this, &layout] {
        return IsSelectMode() && !layout.items.empty() && CheckUserRight(Right::PrintLayout);
    };
    Handle(New, [this] { NewLayout(); });
    Handle(Load, [this] { OnLoad(); });
    Handle(
        Save, [this, &layout] { layout.fileName.isEmpty() ? OnSaveAs() : SaveTo(layout.fileName); }, canSave);
    Handle(
        SaveAs, [this] { OnSaveAs(); }, canSave);
    Handle(
        AddPage,
        [this] {
            if (const std::optional<int> index = AskNewSheetIndex())
                m_editor.InsertPage(*index + 1);
        },
        [this, &layout] { return IsSelectMode() && layout.PageCount() < Layout::MaxPages; });
    Handle(
        RemovePage, [this] { m_editor.RemoveCurrentPage(); },
        [this, &layout] { return IsSelectMode() && layout.PageCount() > 1; });
    Handle(Setup, [this] { OnSetup(); });
    Handle(
        Undo, [this] { m_editor.HistoryBack(); }, [this] { return m_editor.CanUndo(); });
    Handle(
        Redo, [this] { m_editor.HistoryNext(); }, [this] { return m_editor.CanRedo(); });
    Commands().Handle(Cmd::Help, [] { OpenManualAtTopic(text::PrintLayoutTopic.id); });
}

void LayoutView::HandleInsertCommands()
{
    const auto mode = [this](CommandId id, std::optional<LayoutItemType> type, std::function<bool()> possible) {
        Handle(
            id, [this, type] { m_canvas->insertMode = type; },
            [this, type, possible] { return CommandState(possible(), m_canvas->insertMode == type); });
    };
    const auto selectMode = [this] { return IsSelectMode(); };
    mode(SelectMode, std::nullopt, [this] { return !m_canvas->IsDragging(); });
    mode(NewFrame, LayoutItemType::OutputFrame, [this] { return IsSelectMode() && MayAddFrame(); });
    mode(NewText, LayoutItemType::TextField, selectMode);
    mode(NewInput, LayoutItemType::InputField,
         [this] { return IsSelectMode() && m_editor.layout.InputFieldCount() < MostInputFields; });
    mode(NewLegend, LayoutItemType::Legend, selectMode);
    Handle(
        NewBitmap, [this] { OnNewBitmap(); }, selectMode);
    Handle(
        NewShape, [this] { OnNewShape(); }, selectMode);
}

void LayoutView::HandleItemCommands()
{
    const auto hasSelection = [this] { return IsSelectMode() && !m_editor.SelectedItems().empty(); };
    Handle(
        Properties, [this] { m_canvas->EditItemProperties(); },
        [this] { return IsSelectMode() && m_editor.SingleItem(); });
    Handle(
        Font, [this] { OnFont(); }, [this] { return IsSelectMode() && MayChooseFont(); });
    Handle(
        Duplicate, [this] { m_editor.Duplicate(); }, hasSelection);
    Handle(
        ZOrder, [this] { OnZOrder(); }, [this] { return m_editor.SingleItem() != nullptr; });
    Handle(
        Delete, [this] { m_editor.DeleteSelection(); }, hasSelection);
    Handle(
        Copy, [this] { m_editor.CopyToItemBuffer(); }, hasSelection);
    Handle(
        Paste, [this] { m_editor.PasteFromClipboard(); }, [] { return !LayoutClipboard().empty(); });
}

bool LayoutView::MayAddFrame() const
{
    const Layout& layout = m_editor.layout;
    return layout.frameMode == FrameMode::MultiFrame ||
           (layout.CountFrames(m_editor.currentPage) == 0 && layout.CountMasterFrames() <= 1);
}

bool LayoutView::MayChooseFont()
{
    if (const LayoutItem* item = m_editor.SingleItem())
        return HasFont(*item);
    return m_editor.IsMultiSelect() && std::ranges::any_of(m_editor.layout.items, &LayoutItem::IsText);
}

void LayoutView::NewLayout()
{
    if (!MayDiscard())
        return;
    if (LayoutSetupDialog dialog({}, 1, false); dialog.DoModal() == IdOk)
        m_editor.TakeNew(dialog.layout);
}

void LayoutView::OnLoad()
{
    if (std::optional<Layout> loaded = MayDiscard() ? SelectAndLoadLayout() : std::nullopt)
        m_editor.TakeLoaded(std::move(*loaded));
}

void LayoutView::SaveTo(const QString& file)
{
    if (!SaveLayout(file, m_editor.layout))
        return ShowMessage(Format("%s\n%s", text::CannotWriteFile, file), PromptIcon::Error);
    m_editor.layout.fileName = file;
    m_editor.modified = false;
}

void LayoutView::OnSaveAs()
{
    const QString file = ChooseFile(LayoutFilePrompt(FilePrompt::Kind::Save, text::SavePrintLayoutTitle));
    if (!file.isEmpty())
        SaveTo(file);
}

void LayoutView::OnSetup()
{
    LayoutSetupDialog dialog(m_editor.layout, m_editor.currentPage, true);
    if (dialog.DoModal() != IdOk)
        return;
    m_editor.layout = dialog.layout;
    m_editor.FitItemsToPage();
    m_editor.RecordHistory();
}

void LayoutView::OnNewBitmap()
{
    const QString file = SelectImageFile();
    LayoutItem item{.type = LayoutItemType::Bitmap};
    if (file.isEmpty() || !LoadBitmapForItem(item, file))
        return;
    const QRect page = m_editor.Geometry().pageRect.ToQRect();
    QRect place(QPoint(), item.image->Image().size());
    if (place.width() > page.width() || place.height() > page.height())
        place.setSize(place.size().scaled(page.size(), Qt::KeepAspectRatio));
    place.moveCenter(page.center());
    m_editor.AddItem(item, Rect::FromQRect(place));
}

void LayoutView::OnNewShape()
{
    const RequestResult answer = ShowRequestDialog3(text::ZelkMessage, text::SelectLayoutTool, text::LayoutLineTool,
                                                    text::LayoutRectangleTool, text::LayoutCircleTool);
    if (answer != REQ_CANCEL)
        m_canvas->insertMode = answer == REQ_YES           ? LayoutItemType::Line
                               : answer == REQ_ALTERNATIVE ? LayoutItemType::Rectangle
                                                           : LayoutItemType::Circle;
}

void LayoutView::OnFont()
{
    const LayoutItem first = *m_editor.SelectedItems().front();
    LogicalFont font = first.font;
    Color color = first.color;
    if (first.fontSize != 0)
        font.height = -qRound(1.0 * first.fontSize * logicalDpiY() / PointsPerInch / TenthsPerPoint);
    if (!ChooseFontAndColor(font, color))
        return;
    // The dialog offers whole points, which pixels give only roughly.
    const int size = qRound(1.0 * TenthsOfPoints(font, logicalDpiY()) / TenthsPerPoint) * TenthsPerPoint;
    for (LayoutItem* item : m_editor.SelectedItems()) {
        if (HasFont(*item))
            std::tie(item->font, item->color, item->fontSize) = std::tie(font, color, size);
    }
    m_editor.RecordHistory();
}

void LayoutView::OnZOrder()
{
    const Layout& layout = m_editor.layout;
    if (DialogSWZPosition dialog; dialog.DoModal() == IdOk)
        m_editor.MoveItemTo(dialog.NewIndex(layout.selectedItem, static_cast<int>(layout.items.size())));
}

void LayoutView::SetZoom(double zoom)
{
    m_editor.zoom = zoom;
    Refresh();
    m_canvas->setFocus();
}

void LayoutView::Refresh()
{
    UpdateCaption();
    m_canvas->setMinimumSize(PageGeometry::PageArea(m_editor.layout, m_editor.zoom));
    SheetEditorView::Refresh();
}

QStringList LayoutView::SheetNames() const
{
    QStringList names;
    for (const LVPageInfo& page : m_editor.layout.pages)
        names += page.name.isEmpty() ? Format("%s%d", text::LayoutPageTab, names.size() + 1) : page.name;
    return names;
}

void LayoutView::UpdateCaption()
{
    const QString& file = m_editor.layout.fileName;
    if (ParentFrame())
        ParentFrame()->setWindowTitle(file.isEmpty() ? "Layouter" : "Layouter:  " + GetFileNameOfPath(file));
}
