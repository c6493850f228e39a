#include "toolkit/frames/view_bar.h"

#include "toolkit/controls/control_id.h"
#include "toolkit/frames/x_view.h"

CViewBar::CViewBar(std::unique_ptr<XView> view, const QString& title, int controlId, QWidget* parent)
    : QDockWidget(title, parent)
{
    SetControlId(*this, controlId);
    setWidget(view.release());
    View()->OnInitialUpdate();
}

XView* CViewBar::View() const
{
    return dynamic_cast<XView*>(widget());
}
