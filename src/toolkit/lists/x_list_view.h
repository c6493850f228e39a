#pragma once

#include "toolkit/frames/x_view.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/printing/list_printer.h"

enum class PrintLayoutSlot : std::int32_t;

/// Base of the printable list views: one XListCtrl that fills the view. GUI thread only.
class XListView : public XView {
public:
    explicit XListView(WindowKind kind = WindowKind::None, QWidget* parent = nullptr);
    ~XListView() override;

    XListCtrl& List() { return *m_list; }
    const XListCtrl& List() const { return *m_list; }

    /// The frame's title, which heads printouts and exports; empty without a frame.
    QString Title() const;

    void OnInitialUpdate() override;

    /// Called before the rows are exported or printed, for lists that get theirs by and by.
    virtual void CompleteRows() {}
    /// Asks for the layout in `printOptions`. False when there is to be no printout, also when the window has closed.
    bool ChooseLayout(PrintLayoutSlot slot, bool singleFrameOnly);
    /// The Print command: runs the print dialog for the application printer, then prints.
    void OnFilePrint();

    /// Set these two before the initial update.
    float viewScale = 1;
    bool registerWithApp = true; ///< The automatic logout closes the frame.

    ListPrintOptions printOptions;

protected:
    /// Return false to keep the list from toggling the column's check boxes.
    virtual bool OnListColumnClick(int /*column*/) { return true; }
    /// These follow the list's own handling. Positions are in the coordinates of the list's viewport.
    virtual void OnListLButtonDown(const QMouseEvent& /*event*/) {}
    virtual void OnListRButtonDown(const QMouseEvent& /*event*/) {}
    virtual void OnListDblClk(const QMouseEvent& /*event*/) {}
    virtual void OnListKeyDown(const QKeyEvent& /*event*/) {}

private:
    class LVCtrl;

    XListCtrl* m_list;
};
