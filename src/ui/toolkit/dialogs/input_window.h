#pragma once

#include "ui/toolkit/dialogs/x_dialog.h"

#include <cstdint>
#include <optional>

enum InputFlag : std::uint32_t {
    XSI_PASSWORD = 0x01,
    XSI_NOCANCEL = 0x02,
    XSI_NARROW = 0x04,
    XSI_BROWSE = 0x08,
    XSI_REQUIRED = 0x10, ///< Cannot be cancelled; OK needs a text.
    XSI_NUMBER = 0x20,   ///< Digits only.
};

struct InputWindowOptions {
    /// The most characters that can be typed; 0 for no limit.
    int limit = 0;
    UiText caption = "Input window";
    Flags<InputFlag> flags;
    QString preset;
    /// With a list, even an empty one, the field is an editable combo box.
    std::optional<QStringList> choices;
    UiText hint;
    /// For XSI_BROWSE, in Qt's form: "Texts (*.txt)".
    QString fileFilter;
    QString defaultExtension;
};

/// The program's one-line text prompt.
class XSIDialog : public XDialog {
public:
    static constexpr int IdEdit = 101;
    static constexpr int IdChoices = 105;
    static constexpr int IdBrowse = 106;
    static constexpr int IdHint = 107;

    explicit XSIDialog(const InputWindowOptions& options, QWidget* parent = nullptr);

    /// After OK what was entered, without control characters.
    QString enteredText;

protected:
    void OnCancel() override;

private:
    void AddEdit();
    void AddChoices();
    void Browse(QLineEdit& edit);

    InputWindowOptions m_options;
};

/// `ShowInputWindow({.limit = 40, .caption = text::Name, .preset = name})`. Empty when cancelled.
std::optional<QString> ShowInputWindow(const InputWindowOptions& options);
