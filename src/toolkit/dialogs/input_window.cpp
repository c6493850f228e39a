#include "toolkit/dialogs/input_window.h"

#include "common/strings/characters.h"

namespace {

constexpr int NormalWidth = 420;
constexpr int NarrowWidth = NormalWidth - 120;

} // namespace

XSIDialog::XSIDialog(const InputPrompt& prompt, QWidget* parent)
    : XDialog(prompt.caption.isEmpty() ? "Input window" : prompt.caption, parent), enteredText(prompt.preset),
      m_prompt(prompt)
{
    SetInitialSize(prompt.flags.Has(XSI_NARROW) ? NarrowWidth : NormalWidth);
    prompt.choices.isEmpty() ? AddEdit() : AddChoices();
    Body().Label(prompt.hint, IdHint).SetVisible(!prompt.hint.isEmpty());
    AddExchange({}, [this] { RemoveControlChars(enteredText); });
    CancelButton().SetVisible(!prompt.flags.Has(XSI_NOCANCEL));
    if (prompt.flags.Has(XSI_REQUIRED)) {
        setWindowFlags(Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint);
        CancelButton().SetEnabled(false);
    }
}

void XSIDialog::OnCancel()
{
    if (!m_prompt.flags.Has(XSI_REQUIRED))
        XDialog::OnCancel();
}

void XSIDialog::AddEdit()
{
    const Field<XEdit> edit = Body().Edit(IdEdit, {}, enteredText).MaxLength(m_prompt.maxLength);
    if (m_prompt.flags.Has(XSI_PASSWORD))
        edit->setEchoMode(QLineEdit::Password);
    if (m_prompt.flags.Has(XSI_NUMBER))
        edit->AcceptDigitsOnly();
    if (m_prompt.flags.Has(XSI_REQUIRED))
        OkButton().EnabledIf([edit] { return !edit->text().isEmpty(); });
    if (m_prompt.flags.Has(XSI_BROWSE))
        Body().Beside(edit).BrowseButton(IdBrowse, [this, edit] { Browse(*edit); });
}

void XSIDialog::AddChoices()
{
    const Field<XComboBox> box =
        Body().Combo(IdChoices, {}, enteredText, m_prompt.choices).MaxLength(m_prompt.maxLength);
    if (m_prompt.flags.Has(XSI_BROWSE))
        Body().Beside(box).BrowseButton(IdBrowse, [this, box] { Browse(*box->lineEdit()); });
}

void XSIDialog::Browse(QLineEdit& edit)
{
    if (const QString path = ChooseFile(browsePrompt); !path.isEmpty())
        edit.setText(path);
}
