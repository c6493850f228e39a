#pragma once

#include "toolkit/dialogs/x_dialog.h"

/// The program's one-line text prompt, the window behind ShowInputWindow.
class XSIDialog : public XDialog {
public:
    static constexpr int IdEdit = 101;
    static constexpr int IdChoices = 105;
    static constexpr int IdBrowse = 106;
    static constexpr int IdHint = 107;

    explicit XSIDialog(const InputPrompt& prompt, QWidget* parent = nullptr);

    /// After OK what was entered, without control characters.
    QString enteredText;
    /// What the button of XSI_BROWSE offers.
    FilePrompt browsePrompt;

protected:
    void OnCancel() override;

private:
    void AddEdit();
    void AddChoices();
    void Browse(QLineEdit& edit);

    InputPrompt m_prompt;
};
