#pragma once

#include "toolkit/frames/x_view.h"

class DragTabCtrl;
class QScrollArea;

/// An editor of a document that has several sheets: a tab for each, above the one that is edited, and the commands. GUI
/// thread only.
class SheetEditorView : public XView {
public:
    DragTabCtrl& Tabs() { return *m_tabs; }
    /// Asks when there are changes.
    bool MayDiscard() const;

    void OnInitialUpdate() override;

protected:
    SheetEditorView();
    /// The widget that shows the sheet. Once, while the view is built.
    void SetCanvas(QWidget& canvas);
    QScrollArea& Scroller() { return *m_scroller; }

    virtual bool IsModified() const = 0;
    virtual QStringList SheetNames() const = 0;
    /// By 0-based indexes, as the others.
    virtual int CurrentSheet() const = 0;
    virtual void ShowSheet(int index) = 0;
    /// Puts it before `to`, which may be the sheet count.
    virtual void MoveSheet(int from, int to) = 0;

    /// Shows the outcome of an edit. Overrides call the base.
    virtual void Refresh();
    /// Refreshes afterwards.
    void Handle(CommandId id, std::function<void()> handler, CommandRule rule = {});
    /// Asks where a new sheet goes.
    std::optional<int> AskNewSheetIndex() const;

private:
    class SheetTabs;

    void UpdateTabs();

    DragTabCtrl* m_tabs;
    QScrollArea* m_scroller;
};
