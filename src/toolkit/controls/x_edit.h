#pragma once

#include <QLineEdit>

#include <cstdint>
#include <optional>

/// The program's one-line edit field. For several lines use QPlainTextEdit.
class XEdit : public QLineEdit {
public:
    explicit XEdit(QWidget* parent = nullptr);

    /// Limits what the user can type or paste. Unlike setMaxLength it never cuts a text that the program sets.
    void LimitText(int characters);
    void AcceptDigitsOnly();
    /// The preferred width, in digits.
    void SetWidthInCharacters(int characters);

    QSize sizeHint() const override;

private:
    int m_widthInCharacters = 0;
};

/// LimitText for any line edit, such as that of a combo box.
void LimitTypedText(QLineEdit& edit, int characters);

/// Takes a dotted IPv4 address.
class XIPAddressCtrl : public XEdit {
public:
    explicit XIPAddressCtrl(QWidget* parent = nullptr);

    /// The first number is the highest byte. Empty while the address is incomplete.
    std::optional<std::uint32_t> Address() const;
    void SetAddress(std::uint32_t address);
};
