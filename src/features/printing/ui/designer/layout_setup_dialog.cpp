#include "features/printing/ui/designer/layout_setup_dialog.h"

#include "features/printing/texts.h"

namespace {

struct Paper {
    const char* name;
    QSize upright;
};

// Stored layouts have these sizes, although Letter and Legal are others.
constexpr Paper Papers[] = {{"DIN A4", {210, 297}},
                            {"DIN A3", {297, 420}},
                            {"Letter ", {210, 270}},
                            {"Legal ", {210, 350}},
                            {"Executive", {180, 260}}};
constexpr int GridSteps[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 15, 20, 25, 30, 40, 50};

QSize SizeOf(const Paper& paper, PageOrientation orientation)
{
    return orientation == PageOrientation::Landscape ? paper.upright.transposed() : paper.upright;
}

void AddGrid(Form& form, int id, const char* label, int& step)
{
    std::vector<ChoiceItem> items;
    int shown = 0;
    for (const int offered : GridSteps) {
        items.emplace_back(QString::number(offered), offered);
        shown = offered <= step ? offered : shown;
    }
    step = shown;
    form.ChoiceOfValues(id, label, step, items).Unit("mm");
}

/// A classic layout has only master frames, and a multi-frame layout only one of them.
void RemoveMisfitFrames(Layout& layout)
{
    std::vector<LayoutItem> kept;
    bool hasMaster = false;
    for (const LayoutItem& item : layout.items) {
        const bool misfit = layout.frameMode == FrameMode::Classic ? item.IsFrame() && !item.IsMasterFrame()
                                                                   : item.IsMasterFrame() && hasMaster;
        hasMaster |= item.IsMasterFrame();
        if (!misfit)
            kept.push_back(item);
    }
    if (kept.size() != layout.items.size())
        layout.selectedItem = -1;
    layout.items = std::move(kept);
}

} // namespace

LayoutSetupDialog::LayoutSetupDialog(Layout preset, int page, bool modeLocked)
    : XDialog("Layout settings:"), layout(std::move(preset))
{
    SetHelpContext(text::PrintLayoutTopic.id);
    QStringList names;
    for (const Paper& paper : Papers) {
        if (SizeOf(paper, layout.orientation) == QSize(layout.pageWidth, layout.pageHeight))
            m_paper = static_cast<int>(names.size());
        names.append(paper.name);
    }
    Body().Edit(IdPageName, "Page name:", layout.pages.at(page - 1).name);
    Body().Choice(IdPaper, "Paper size:", m_paper, names);
    Body().Radios("Orientation:", layout.orientation, {{IdPortrait, "Portrait"}, {IdLandscape, "Landscape"}},
                  Qt::Horizontal);
    Form grid = Body().Group("Snap grid").Row();
    AddGrid(grid, IdGridX, "X:", layout.gridX);
    AddGrid(grid, IdGridY, "Y:", layout.gridY);
    Body()
        .Group("Frame mode:", IdFrameMode)
        .Radios({}, layout.frameMode,
                {{IdClassic, "Classic output frame (only master frames)"},
                 {IdMultiFrame, "Multi frames with one master frame"}})
        .SetEnabled(!modeLocked);
    Body().Check(IdPageNumbers, "Print page numbers / total pages", layout.pageNumbers);
}

bool LayoutSetupDialog::OnValidate()
{
    const QSize size = SizeOf(Papers[m_paper], layout.orientation);
    layout.pageWidth = size.width();
    layout.pageHeight = size.height();
    RemoveMisfitFrames(layout);
    return true;
}
