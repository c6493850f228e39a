#include "toolkit/editors/sheet_editor_view.h"

#include "common/prompts.h"
#include "common/texts.h"
#include "toolkit/bars/drag_tab_ctrl.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/editors/texts.h"
#include "toolkit/frames/frame_hold.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/lists/texts.h"

#include <QScrollArea>
#include <QVBoxLayout>

namespace {

constexpr int IdSheetTabs = 100;

} // namespace

class SheetEditorView::SheetTabs : public DragTabCtrl {
public:
    explicit SheetTabs(SheetEditorView& view) : m_view(view) { dragEnabled = true; }

protected:
    void OnTabMoved(int source, int target) override { m_view.MoveSheet(source, target); }

private:
    SheetEditorView& m_view;
};

SheetEditorView::SheetEditorView() : m_tabs(new SheetTabs(*this)), m_scroller(new QScrollArea)
{
    SetControlId(*m_tabs, IdSheetTabs);
    m_scroller->setFrameShape(QFrame::NoFrame);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_tabs);
    column->addWidget(m_scroller);
    connect(m_tabs, &QTabBar::currentChanged, this, [this](int index) {
        ShowSheet(index);
        Refresh();
    });
}

void SheetEditorView::SetCanvas(QWidget& canvas)
{
    m_scroller->setWidget(&canvas);
    setFocusProxy(&canvas);
}

void SheetEditorView::OnInitialUpdate()
{
    XView::OnInitialUpdate();
    Refresh();
}

bool SheetEditorView::MayDiscard() const
{
    if (!IsModified())
        return true;
    // The question does not say whose changes it means.
    if (CMDIClient* area = TheMDIClient())
        area->ActivateFrame(*ParentFrame());
    return AskQuestion(text::GridDiscardChanges) == REQ_CONFIRMED;
}

void SheetEditorView::Handle(CommandId id, std::function<void()> handler, CommandRule rule)
{
    const auto run = [this, handler = std::move(handler)] {
        const FrameHold hold(*ParentFrame());
        handler();
        Refresh();
        m_scroller->widget()->setFocus();
    };
    Commands().Handle(id, run, std::move(rule));
}

std::optional<int> SheetEditorView::AskNewSheetIndex() const
{
    const RequestResult answer =
        ShowRequestDialog(text::ZelkMessage, text::InsertPosition, text::BeforeCurrentPage, text::AfterCurrentPage);
    if (answer != REQ_YES && answer != REQ_NO)
        return std::nullopt;
    return CurrentSheet() + (answer == REQ_NO);
}

void SheetEditorView::Refresh()
{
    UpdateTabs();
    m_scroller->widget()->update();
}

void SheetEditorView::UpdateTabs()
{
    const QSignalBlocker quiet(m_tabs);
    const QStringList names = SheetNames();
    while (m_tabs->count() > names.size())
        m_tabs->removeTab(m_tabs->count() - 1);
    for (int index = 0; index < names.size(); ++index) {
        const QString name = QString(names[index]).replace(u'&', "&&");
        if (index == m_tabs->count())
            m_tabs->addTab(name);
        else if (m_tabs->tabText(index) != name)
            m_tabs->setTabText(index, name);
    }
    m_tabs->setCurrentIndex(CurrentSheet());
}
