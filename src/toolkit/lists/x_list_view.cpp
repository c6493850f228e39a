#include "toolkit/lists/x_list_view.h"

#include "common/connector.h"
#include "common/log/guarded.h"
#include "engine/project/model/project.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/printing/print_document.h"

#include <QHeaderView>
#include <QMouseEvent>
#include <QVBoxLayout>

namespace {

constexpr float RowHeight = 16;
constexpr Color ListBackground = 0xFFFFFF;

} // namespace

/// Routes the list's clicks and keys to the view.
class XListView::LVCtrl : public XListCtrl {
public:
    explicit LVCtrl(XListView& owner) : XListCtrl(&owner), m_ownerView(owner) {}

protected:
    bool OnColumnClick(int column) override { return m_ownerView.OnListColumnClick(column); }
    void OnListKeyDown(const QKeyEvent& event) override { m_ownerView.OnListKeyDown(event); }

    void mousePressEvent(QMouseEvent* event) override
    {
        Guarded("LVCtrl::OnLButtonDown", [&] {
            XListCtrl::mousePressEvent(event);
            if (event->type() != QEvent::MouseButtonPress) // Qt passes some double clicks on as presses.
                return;
            if (event->button() == Qt::LeftButton)
                m_ownerView.OnListLButtonDown(*event);
            else if (event->button() == Qt::RightButton)
                m_ownerView.OnListRButtonDown(*event);
        });
    }

    void mouseDoubleClickEvent(QMouseEvent* event) override
    {
        XListCtrl::mouseDoubleClickEvent(event);
        if (event->button() == Qt::LeftButton)
            m_ownerView.OnListDblClk(*event);
    }

private:
    XListView& m_ownerView;
};

XListView::XListView(WindowKind kind, QWidget* parent) : XView(kind, parent), m_list(new LVCtrl(*this))
{
    m_list->setObjectName("1");
    m_list->setFrameShape(QFrame::NoFrame);
    m_list->highlightSelection = true;
    m_list->backgroundColor = ListBackground;
    m_list->horizontalHeader()->setSectionsMovable(true);
    setFocusProxy(m_list);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(m_list);
}

XListView::~XListView() = default;

QString XListView::Title() const
{
    return ParentFrame() ? ParentFrame()->windowTitle() : QString();
}

void XListView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    m_list->textScale = viewScale;
    m_list->SetRowHeight(static_cast<int>(RowHeight * viewScale));
    if (registerWithApp && ParentFrame())
        Connected<FrameHost>().RegisterWindow(*ParentFrame());
}

bool XListView::ChooseLayout(PrintLayoutSlot slot, bool singleFrameOnly)
{
    const QPointer<XListView> alive = this;
    PageLayoutPtr layout = printOptions.printLayout;
    if (!GetLayoutSelection(layout, {Project().get(), slot, singleFrameOnly}) || !alive)
        return false;
    printOptions.printLayout = layout;
    return true;
}

void XListView::OnFilePrint()
{
    const QPointer<XListView> alive = this;
    const std::shared_ptr<CProject> project = Project();
    std::optional<ProjectUse> use;
    if (project)
        use.emplace(*project);
    const ListPrintOptions options = printOptions;
    const PageLayout* layout = options.printLayout.get();
    const auto makePrinter = [&]() -> std::shared_ptr<PageContent> {
        if (!alive)
            return nullptr;
        CompleteRows();
        return std::make_shared<ListPrinter>(*m_list, Title(), options);
    };
    PrintDocument({.name = Title(), .layout = layout, .plainOrientation = PrinterOrientation::Landscape},
                  MakePrintScope(project.get(), options.range, options.channels), makePrinter);
}
