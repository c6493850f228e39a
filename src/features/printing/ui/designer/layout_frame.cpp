#include "features/printing/ui/designer/layout_frame.h"

#include "common/connector.h"
#include "common/format.h"
#include "features/printing/ui/designer/layout_view.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/x_combo_box.h"
#include "toolkit/editors/sheet_editor_frame.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_ids.h"
#include "workbench/main/docking_bars.h"

#include <QToolBar>

namespace {

using enum LayoutView::Command;

constexpr int WidestFrame = 1000;
constexpr int FullSize = 100;
constexpr int ZoomPercents[] = {50, 75, FullSize, 125, 150, 175, 200, 250};

constexpr EditorCommand DesignerCommands[] = {
    {New, "New layout", "New layout", "document-new"},
    {Load, "Load layout", "Load layout", "document-open"},
    {Save, "Save layout", "Save layout", "document-save"},
    {SaveAs, "Save layout as...", "Save as", "document-save-as"},
    {},
    {AddPage, "Add page", "Add page 1", "list-add"},
    {RemovePage, "Remove page", "Remove page 2", "list-remove"},
    {Setup, "Layout settings", "Layout settings", "configure"},
    {},
    {SelectMode, "Select item", "Select item", "edit-select"},
    {NewFrame, "New output frame", "Output frame", "select-rectangular"},
    {NewText, "New text field", "Text field", "draw-text"},
    {NewInput, "New input field", "Input field", "text-field"},
    {NewBitmap, "Insert bitmap file", "Insert bitmap file (*.bmp)", "insert-image"},
    {NewLegend, "New legend", "Legend", "format-list-unordered"},
    {NewShape, "New graphic item", "Add line, rectangle, circle", "shapes"},
    {},
    {Properties, "Object properties", "Edit item´s properties", "document-properties"},
    {Font, "Font", "Select text font", "dialog-text-and-font"},
    {Duplicate, "Copy item(s)", "Copy selected item(s)", "edit-duplicate"},
    {ZOrder, "Change z-order", "Moves item to front or back", "object-order-front"},
    {Delete, "Delete item(s)", "Delete selected item(s)", "edit-delete"},
    {},
    {Undo, "History back (Undo)", "History back", "edit-undo"},
    {Redo, "History next (Redo)", "History next", "edit-redo"},
    {},
    {Copy, "Copy item(s) to clipboard", "Copy item(s) to clipboard", "edit-copy"},
    {Paste, "Copy item(s) from clipboard", "Copy item(s) from clipboard", "edit-paste"},
    {Cmd::Help, "&Help", "Help", "help-contents"},
};

/// Behind the button for the settings.
void AddZoomBox(QToolBar& bar, LayoutView& view)
{
    auto* box = new XComboBox;
    SetControlId(*box, Zoom);
    box->setToolTip("Zoom factor");
    for (const int percent : ZoomPercents)
        box->addItem(Format("%3d %%", percent), percent);
    box->setCurrentIndex(box->findData(FullSize));
    QObject::connect(box, &QComboBox::activated, &view,
                     [box, &view] { view.SetZoom(box->currentData().toDouble() / FullSize); });
    const auto setup = std::ranges::find(DesignerCommands, Setup, &EditorCommand::id) - std::begin(DesignerCommands);
    bar.insertWidget(bar.actions().at(setup + 1), box);
}

} // namespace

MDIFrame* OpenLayoutDesigner()
{
    if (!TheMDIClient())
        return nullptr;
    Connected<DockingBars>().HideForView();
    auto owned = std::make_unique<LayoutView>();
    LayoutView& view = *owned;
    std::unique_ptr<MDIFrame> frame = MakeSheetEditorFrame("Layouter", std::move(owned), DesignerCommands);
    AddZoomBox(*frame->findChild<QToolBar*>(), view);
    // The grid may add a pixel, which would bring up the scroll bars of the area.
    QRect place = TheMDIClient()->viewport()->rect().adjusted(0, 0, -1, -1);
    place.setWidth(std::min(place.width(), WidestFrame));
    return TheMDIClient()->AddFrame(std::move(frame), place);
}

bool IsLayoutDesignerOpen()
{
    return FindOpenView<LayoutView>() != nullptr;
}
