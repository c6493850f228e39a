#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <vector>

class QStackedWidget;
class XPropertySheet;

/// One page of a settings sheet. Build its form in the constructor or in OnInitDialog. A page commits its fields when
/// the user leaves it and, if it is the active one, at OK; a page that was never shown commits nothing.
class XPropertyPage : public QWidget, public FormHost {
public:
    explicit XPropertyPage(const UiText& title);

    Form Body() { return m_body; }
    /// Null until the page is added to one.
    XPropertySheet* Sheet() const { return m_sheet; }
    bool WasShown() const { return m_initialised; }

    /// Runs a page that belongs to no sheet as a dialog of its own; IdOk or IdCancel.
    int DoModal(QWidget* parent = nullptr);

    /// The manual topic that is current while this page is active.
    void SetHelpContext(int topicTextId);
    /// After a change that cannot be undone: OK reads "Close" and Cancel is disabled.
    void CancelToClose();
    /// Enables the sheet's Apply button.
    void SetModified();

protected:
    /// Called once, before the page first shows, with the fields loaded.
    virtual void OnInitDialog() {}
    /// Asked before the page is entered. False keeps the sheet where it was; one that is just opening shows its first
    /// page, even if that is this one.
    virtual bool OnQueryActive() { return true; }
    /// Called whenever the page becomes the active one.
    virtual void OnSetActive() {}
    /// The commit point: SaveFields. False keeps the page active and the sheet open.
    virtual bool OnKillActive();
    /// OK or Apply, for every page that was shown, after the active one has committed. False keeps the sheet open.
    virtual bool OnApply() { return true; }
    /// Cancel, for every page that was shown.
    virtual void OnCancel() {}

private:
    friend class XPropertySheet;

    class OwnDialog;

    void Activate();

    Form m_body;
    XPropertySheet* m_sheet = nullptr;
    std::optional<int> m_helpTopic;
    bool m_initialised = false;
};

/// A dialog with a list of page names on the left. Extra buttons come from AddButton. User-interface thread only.
class XPropertySheet : public XDialog {
public:
    static constexpr int IdPageList = 12320;

    explicit XPropertySheet(const UiText& title, QWidget* parent = nullptr, int firstPage = 0,
                            DialogButtons buttons = DialogButtons::OkCancel);

    /// Makes a page that the sheet owns.
    template <class Page = XPropertyPage, class... Arguments>
    Page& MakePage(Arguments&&... arguments)
    {
        auto* page = new Page(std::forward<Arguments>(arguments)...);
        AddPage(*page);
        return *page;
    }
    /// Adds a page that is a member of the derived sheet, or otherwise destroyed before the sheet is.
    void AddPage(XPropertyPage& page);

    int GetPageCount() const { return static_cast<int>(m_pages.size()); }
    XPropertyPage& GetPage(int index) const { return *m_pages.at(index); }
    /// Also after the sheet has closed.
    int GetActiveIndex() const { return m_activeIndex; }
    /// False if there is no such page, or it or the active one refuses. Before the sheet opens: its first page.
    bool SetActivePage(int index);

    void EnableApplyButton();
    /// Back and Next instead of the list; OK shows on the last page only.
    void SetWizardMode();

    void CancelToClose();
    void SetModified();
    bool IsInitialised() const { return m_opened; }

protected:
    /// A derived sheet calls this first.
    void OnInitDialog() override;
    void OnOK() override;
    void OnCancel() override;
    void OnAutoLogout() override;
    void keyPressEvent(QKeyEvent* event) override;

    /// As when the page is left. False if it refuses.
    bool CommitActivePage();

private:
    void ShowPage(int index);
    bool ApplyPages();
    void CancelPages();
    void UpdateWizardButtons();

    std::vector<XPropertyPage*> m_pages;
    Field<QListWidget> m_list;
    QStackedWidget* m_stack;
    Field<XButton> m_apply;
    Field<XButton> m_back;
    Field<XButton> m_next;
    int m_activeIndex;
    int m_sheetHelpTopic = 0;
    bool m_opened = false;
    bool m_committing = false;
    bool m_cancelToClose = false;
};
