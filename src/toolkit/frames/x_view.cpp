#include "toolkit/frames/x_view.h"

#include "common/connector.h"
#include "common/system/thread_rules.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_order.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/menus/command_registry.h"

#include <QPainter>

namespace {

int viewCounter = 0;
XView* activeView = nullptr;

std::vector<XView*>& Views()
{
    static std::vector<XView*> views;
    return views;
}

} // namespace

XView::XView(WindowKind kind, QWidget* parent) : QWidget(parent), viewKind(kind), m_viewNumber(++viewCounter)
{
    AssertGuiThread();
    setFocusPolicy(Qt::StrongFocus);
    setBackgroundRole(QPalette::Base);
    setAutoFillBackground(true);
    Views().push_back(this);
}

XView::~XView()
{
    Deactivate();
    std::erase(Views(), this);
}

std::optional<ViewSettings> XView::LayoutSettings() const
{
    return std::nullopt;
}

MDIFrame* XView::ParentFrame() const
{
    for (QWidget* ancestor = parentWidget(); ancestor; ancestor = ancestor->parentWidget()) {
        if (auto* frame = dynamic_cast<MDIFrame*>(ancestor))
            return frame;
    }
    return nullptr;
}

void XView::OnActivateView(bool activate)
{
    if (!activate) {
        Deactivate();
        return;
    }
    activeView = this;
    TheCommandRegistry().SetActiveSet(&m_commands);
    Connected<FrameHost>().OnUpdateFrameTitle();
}

void XView::Deactivate()
{
    if (activeView != this)
        return;
    activeView = nullptr;
    TheCommandRegistry().SetActiveSet(nullptr);
}

void XView::OnUpdate(Flags<ProjectViewHint> /*hints*/)
{
    update();
}

void XView::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    OnDraw(painter);
}

XView* ActiveXView()
{
    return activeView;
}

std::vector<XView*> AllViews()
{
    AssertGuiThread();
    return Views();
}

void PutViewLast(XView& view)
{
    AssertGuiThread();
    std::erase(Views(), &view);
    Views().push_back(&view);
}

std::vector<XView*> FindViews(const CProject* project, std::optional<WindowKind> kind)
{
    std::vector<XView*> views = AllViews();
    std::erase_if(views, [&](const XView* view) {
        return view->Project().get() != project || (kind && view->viewKind != *kind);
    });
    return views;
}
