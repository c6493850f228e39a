#include "toolkit/dialogs/x_property_sheet.h"

#include "common/system/gui_call.h"
#include "common/system/manual.h"
#include "toolkit/paint/shared_fonts.h"

#include <QKeyEvent>
#include <QLayout>
#include <QScopedValueRollback>
#include <QStackedWidget>

namespace {

constexpr int PageListWidth = 125;
constexpr int PageListPadding = 14;
constexpr int PageListRowHeight = 20;
constexpr QMargins PageMargins{4, 5, 0, 0};

/// By how many pages a key turns the sheet.
int PageStepOf(const QKeyEvent& event)
{
    if (!event.modifiers().testFlag(Qt::ControlModifier))
        return 0;
    if (event.key() == Qt::Key_Tab || event.key() == Qt::Key_PageDown)
        return 1;
    return event.key() == Qt::Key_Backtab || event.key() == Qt::Key_PageUp ? -1 : 0;
}

/// Leaves those keys to the sheet: the list of pages would jump to its end with them.
class PageKeyFilter : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject*, QEvent* event) override
    {
        if (event->type() != QEvent::KeyPress || PageStepOf(*static_cast<QKeyEvent*>(event)) == 0)
            return false;
        event->ignore();
        return true;
    }
};

} // namespace

/// The frame in which a page runs on its own.
class XPropertyPage::OwnDialog : public XDialog {
public:
    OwnDialog(XPropertyPage& page, QWidget* parent) : XDialog(page.windowTitle(), parent), m_page(page)
    {
        Body().Add(NoId, &page).State().cell->layout()->setAlignment({});
        page.show();
        SetHelpContext(CurrentHelpTopic());
        page.Activate();
    }

    ~OwnDialog() override { m_page.setParent(nullptr); }

protected:
    bool OnValidate() override { return m_page.OnKillActive() && m_page.OnApply(); }

    void OnCancel() override
    {
        m_page.OnCancel();
        XDialog::OnCancel();
    }

private:
    XPropertyPage& m_page;
};

XPropertyPage::XPropertyPage(const UiText& title)
    : FormHost(static_cast<QWidget&>(*this)), m_body(static_cast<FormHost&>(*this), *this)
{
    setWindowTitle(title);
}

int XPropertyPage::DoModal(QWidget* parent)
{
    if (m_initialised)
        LoadFields();
    return OwnDialog(*this, parent).DoModal();
}

void XPropertyPage::SetHelpContext(int topicTextId)
{
    m_helpTopic = topicTextId;
    if (m_initialised)
        SetCurrentHelpTopic(topicTextId);
}

void XPropertyPage::CancelToClose()
{
    if (m_sheet)
        m_sheet->CancelToClose();
}

void XPropertyPage::SetModified()
{
    if (m_sheet)
        m_sheet->SetModified();
}

bool XPropertyPage::OnKillActive()
{
    return SaveFields();
}

void XPropertyPage::Activate()
{
    // Loaded each time: another page may have changed a setting that this one shows too.
    LoadFields();
    if (!std::exchange(m_initialised, true))
        OnInitDialog();
    if (m_helpTopic)
        SetCurrentHelpTopic(*m_helpTopic);
    OnSetActive();
    UpdateRules();
}

XPropertySheet::XPropertySheet(const UiText& title, QWidget* parent, int firstPage, DialogButtons buttons)
    : XDialog(title, parent, buttons), m_stack(new QStackedWidget), m_activeIndex(firstPage)
{
    SetHelpContext(CurrentHelpTopic()); // to be put back, whatever the pages install

    Form row = Body().Row();
    m_list = row.List(IdPageList, {});
    m_list->setFont(BoldFont());
    m_list->setFixedWidth(PageListWidth);
    m_list->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Expanding);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->installEventFilter(new PageKeyFilter(this));
    m_stack->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    row.Add(NoId, m_stack);

    // Later, so that the list has finished with the click when a page refuses with a message.
    const auto follow = [this] {
        if (m_opened && isVisible() && !SetActivePage(m_list->currentRow()))
            m_list->setCurrentRow(m_activeIndex);
    };
    connect(m_list, &QListWidget::currentRowChanged, SignalContext(),
            [this, follow] { PostToGuiThread(*SignalContext(), follow); });
}

void XPropertySheet::AddPage(XPropertyPage& page)
{
    page.m_sheet = this;
    page.layout()->setContentsMargins(PageMargins);
    m_pages.push_back(&page);
    m_stack->addWidget(&page);
    auto* item = new QListWidgetItem(page.windowTitle(), m_list);
    item->setSizeHint({0, PageListRowHeight});
    item->setToolTip(page.windowTitle());
    const int needed = m_list->fontMetrics().horizontalAdvance(page.windowTitle()) + PageListPadding;
    m_list->setFixedWidth(std::max(m_list->minimumWidth(), needed));
}

bool XPropertySheet::SetActivePage(int index)
{
    if (index < 0 || index >= GetPageCount())
        return false;
    if (!m_opened) {
        m_activeIndex = index;
        return true;
    }
    if (index == m_activeIndex)
        return true;
    if (m_committing)
        return false;
    if (!CommitActivePage())
        return false;
    const bool entered = m_pages[index]->OnQueryActive();
    ShowPage(entered ? index : m_activeIndex);
    return entered;
}

void XPropertySheet::EnableApplyButton()
{
    const auto apply = [this] {
        if (ApplyPages())
            m_apply.SetEnabled(false);
    };
    m_apply = AddButton(IdApply, "&Apply", apply, ButtonPlace::Main).SetEnabled(false);
}

void XPropertySheet::SetWizardMode()
{
    m_list.SetVisible(false);
    m_back = AddButton(
        IdBack, "< &Back", [this] { SetActivePage(m_activeIndex - 1); }, ButtonPlace::Main);
    m_next = AddButton(
        IdNext, "&Next >", [this] { SetActivePage(m_activeIndex + 1); }, ButtonPlace::Main);
}

void XPropertySheet::CancelToClose()
{
    m_cancelToClose = true;
    OkButton()->setText("Close");
    if (CancelButton())
        CancelButton().SetEnabled(false);
}

void XPropertySheet::SetModified()
{
    if (m_apply)
        m_apply.SetEnabled(true);
}

void XPropertySheet::OnInitDialog()
{
    m_sheetHelpTopic = CurrentHelpTopic();
    m_opened = true;
    if (m_activeIndex < 0 || m_activeIndex >= GetPageCount())
        m_activeIndex = 0;
    m_list->setMinimumHeight(GetPageCount() * PageListRowHeight + 2 * m_list->frameWidth());
    if (!m_pages.empty())
        ShowPage(m_pages[m_activeIndex]->OnQueryActive() ? m_activeIndex : 0);
}

void XPropertySheet::OnOK()
{
    if (ApplyPages())
        XDialog::OnOK();
}

void XPropertySheet::OnCancel()
{
    // With nothing left to cancel, Escape and the close box mean "Close".
    if (m_cancelToClose)
        OnOK();
    else
        CancelPages();
}

void XPropertySheet::OnAutoLogout()
{
    CancelPages();
}

void XPropertySheet::keyPressEvent(QKeyEvent* event)
{
    if (const int step = PageStepOf(*event); step != 0 && !m_pages.empty() && !m_next)
        SetActivePage((m_activeIndex + GetPageCount() + step) % GetPageCount());
    else
        XDialog::keyPressEvent(event);
}

void XPropertySheet::ShowPage(int index)
{
    m_activeIndex = index;
    SetCurrentHelpTopic(m_sheetHelpTopic);
    m_pages[index]->Activate();
    // The stack would hand the focus to the page, which ends stepping through the list with the arrow keys.
    const bool listHadFocus = m_list->hasFocus();
    m_stack->setCurrentIndex(index);
    m_list->setCurrentRow(index);
    if (listHadFocus)
        m_list->setFocus();
    PutButtonsLastInTabOrder();
    if (m_next)
        UpdateWizardButtons();
}

bool XPropertySheet::CommitActivePage()
{
    const QScopedValueRollback committing(m_committing, true);
    return m_pages.empty() || m_pages[m_activeIndex]->OnKillActive();
}

bool XPropertySheet::ApplyPages()
{
    if (!CommitActivePage())
        return false;
    for (int index = 0; index < GetPageCount(); ++index) {
        if (m_pages[index]->WasShown() && !m_pages[index]->OnApply()) {
            ShowPage(index);
            return false;
        }
    }
    return true;
}

void XPropertySheet::CancelPages()
{
    for (XPropertyPage* page : m_pages) {
        if (page->WasShown())
            page->OnCancel();
    }
    EndDialog(IdCancel);
}

void XPropertySheet::UpdateWizardButtons()
{
    const bool last = m_activeIndex == GetPageCount() - 1;
    m_back.SetEnabled(m_activeIndex > 0);
    m_next.SetVisible(!last);
    OkButton().SetVisible(last);
    (last ? OkButton() : m_next)->setDefault(true);
}
