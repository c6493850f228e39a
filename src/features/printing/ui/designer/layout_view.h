#pragma once

#include "features/printing/ui/designer/layout_canvas.h"
#include "toolkit/editors/sheet_editor_view.h"

/// The designer of print layouts. GUI thread only.
class LayoutView : public SheetEditorView {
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
    void SetZoom(double zoom);

protected:
    bool IsModified() const override { return m_editor.modified; }
    QStringList SheetNames() const override;
    int CurrentSheet() const override { return m_editor.currentPage - 1; }
    void ShowSheet(int index) override { m_editor.ShowPage(index + 1); }
    void MoveSheet(int from, int to) override { m_editor.MovePage(from, to); }
    void Refresh() override;

private:
    void HandleFileCommands();
    void HandleInsertCommands();
    void HandleItemCommands();
    bool IsSelectMode() const { return !m_canvas->insertMode; }

    void NewLayout();
    void OnLoad();
    void SaveTo(const QString& file);
    void OnSaveAs();
    void OnSetup();
    void OnNewBitmap();
    void OnNewShape();
    void OnFont();
    void OnZOrder();
    bool MayAddFrame() const;
    bool MayChooseFont();

    void UpdateCaption();

    LayoutEditor m_editor;
    LayoutCanvas* m_canvas;
};
