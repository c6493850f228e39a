#pragma once

#include "features/printing/ui/designer/layout_canvas.h"
#include "toolkit/frames/x_view.h"

class DragTabCtrl;

/// The designer of print layouts: page tabs above the page, and the commands. GUI thread only.
class LayoutView : public XView {
public:
    enum Command : CommandId {
        NewFrame = 33081,
        New = 33082,
        Load = 33083,
        Save = 33084,
        SelectMode = 33085,
        NewText = 33086,
        Font = 33087,
        Delete = 33088,
        NewInput = 33089,
        Setup = 33090,
        AddPage = 33159,
        RemovePage = 33160,
        NewBitmap = 33162,
        Properties = 33163,
        NewLegend = 33221,
        Duplicate = 33323,
        Zoom = 33444,
        ZOrder = 33446,
        SaveAs = 33500,
        Undo = 33550,
        Redo = 33551,
        NewShape = 33564,
        Copy = 33621,
        Paste = 33622
    };

    LayoutView();

    const LayoutEditor& Editor() const { return m_editor; }
    LayoutCanvas& Canvas() { return *m_canvas; }
    DragTabCtrl& Tabs() { return *m_tabs; }
    void SetZoom(double zoom);
    /// Asks when there are changes.
    bool MayDiscard() const;

    void OnInitialUpdate() override;

private:
    void HandleFileCommands();
    void HandleInsertCommands();
    void HandleItemCommands();
    /// Shows the outcome afterwards.
    void Handle(CommandId id, std::function<void()> handler, CommandRule rule = {});
    bool IsSelectMode() const { return !m_canvas->insertMode; }

    void NewLayout();
    void OnLoad();
    void SaveTo(const QString& file);
    void OnSaveAs();
    void OnAddPage();
    void OnSetup();
    void OnNewBitmap();
    void OnNewShape();
    void OnFont();
    void OnZOrder();
    bool MayAddFrame() const;
    bool MayChooseFont();

    void Refresh();
    void RebuildPageTabs();
    void UpdateCaption();

    LayoutEditor m_editor;
    DragTabCtrl* m_tabs;
    LayoutCanvas* m_canvas;
};
