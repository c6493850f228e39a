#pragma once

#include "toolkit/dialogs/auto_logout.h"
#include "toolkit/forms/form_host.h"

#include <QDialog>

class QHBoxLayout;
class QTimer;

enum class DialogButtons {
    None,
    Ok,
    OkCancel,
    OkCancelHelp
};

/// The base of every dialog: gradient background, a form (see Form) above a row of buttons, cancelling at the automatic
/// logout, the help topic. A small dialog needs no class of its own:
///
///     XDialog dialog("Delay");
///     dialog.Body().Number(IdDelay, "&Delay:", delay).Range(1, 99999).Unit("s");
///     if (dialog.DoModal() == IdOk) ...
///
/// Build the form in the constructor or, if it depends on fields that the caller sets, in OnInitDialog.
/// User-interface thread only.
class XDialog : public QDialog, public FormHost {
public:
    /// Left: from the left edge. Main: on the right, before Cancel.
    enum class ButtonPlace {
        Left,
        Main
    };

    /// Without a parent the dialog belongs to DialogOwner(). The owner must outlive it.
    explicit XDialog(const UiText& title = {}, QWidget* parent = nullptr,
                     DialogButtons buttons = DialogButtons::OkCancel);
    ~XDialog() override;

    /// Returns IdOk, IdCancel or the code given to EndDialog. May be called again; the fields are then loaded anew.
    int DoModal();
    /// Closes the dialog without checking or storing anything.
    void EndDialog(int code);

    Form Body() { return m_body; }

    /// Adds a button to the bottom row.
    Field<XButton> AddButton(int id, const UiText& caption, std::function<void()> onClick,
                             ButtonPlace place = ButtonPlace::Left);
    /// A button that stores the fields like OK and ends the dialog with `code`.
    Field<XButton> AddEndButton(int id, const UiText& caption, int code, ButtonPlace place = ButtonPlace::Main);
    /// Null pointers when the dialog has no such button.
    Field<XButton> OkButton() const { return m_ok; }
    Field<XButton> CancelButton() const { return m_cancel; }
    /// Call it after the last button was added.
    void CentreButtons();

    /// Makes `topicTextId` the current help topic until the dialog is destroyed.
    void SetHelpContext(int topicTextId);

    /// The size the dialog opens with, if it is to be larger than its contents need. 0 leaves a direction alone.
    void SetInitialSize(int width, int height = 0);

    void setVisible(bool visible) override;
    void accept() final;
    void reject() final;

    /// Whether the automatic logout may cancel this dialog.
    bool autoClose = true;

protected:
    /// Called once, just before the dialog first shows, with the fields loaded.
    virtual void OnInitDialog() {}
    /// OK: stores the fields and, if they are right and OnValidate agrees, ends with IdOk.
    virtual void OnOK();
    /// Checks across fields, after they were stored. To keep the dialog open: `return Refuse(control, message)`.
    /// A dialog that uses this should bind its fields to a copy of the caller's data.
    virtual bool OnValidate() { return true; }
    /// Cancel, Escape and the close box: ends with IdCancel.
    virtual void OnCancel();
    /// The automatic logout has expired: OnCancel.
    virtual void OnAutoLogout();
    /// The Help button and F1: opens the manual at the current topic.
    virtual void OnHelp();

    /// Makes the bottom row the last stop of the Tab key; needed after adding controls to an open dialog.
    void PutButtonsLastInTabOrder();

    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

    /// Centre on the monitor instead of on the owner.
    bool centreOnMonitor = false;

private:
    Field<XButton> InsertButton(int position, int id, const QString& caption, std::function<void()> onClick);
    void AddStandardButtons(DialogButtons buttons);
    void PrepareToShow();
    void FocusFirstField();
    void SizeAndCentre();
    void CheckAutoLogout();

    Form m_body;
    QWidget* m_buttonBar;
    QHBoxLayout* m_buttonRow;
    int m_leftButtonCount = 0;
    int m_trailingItemCount = 0;
    Field<XButton> m_ok;
    Field<XButton> m_cancel;
    QTimer* m_logoutTimer;
    QSize m_initialSize{0, 0};
    std::optional<int> m_savedHelpTopic;
    bool m_initialised = false;
};

/// While a language file is active, gives the button or label `id` the numbered text. False if nothing was set.
bool ReplaceDialogItemText(QWidget& dialog, int id, const Text& text);
/// The same, but only if the item still reads the text's own wording, so that a caption of the dialog's own stays.
bool ReplaceDefaultButtonText(QWidget& dialog, int id, const Text& text);
