#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <cstdint>
#include <optional>
#include <vector>

/// Asks for on or off.
class XCheckDialog : public XDialog {
public:
    static constexpr int IdCheck = 2584;

    XCheckDialog();

    bool checked = false;
};

/// Empty on Cancel.
std::optional<bool> RunCheckDialog();

/// One entry of a drop-down list, the window behind RunSelectionWindow.
class XSWDialog : public XDialog {
public:
    static constexpr int IdList = 100;

    explicit XSWDialog(const ChoicePrompt& prompt);

    int index;
};

/// What the two list dialogs share. Set the fields, then DoModal.
class ListSelectionDialog : public XDialog {
public:
    /// Tab characters separate columns.
    QStringList entries;
    /// In quarters of a character's width. A single one repeats.
    std::vector<int> tabStops;
    /// Shown below the list.
    UiText description;

protected:
    using XDialog::XDialog;

    QListWidget* AddList(int listId, int descriptionId, Bound<int> index);
};

/// Any number of entries of a list.
class XMSDialog : public ListSelectionDialog {
public:
    static constexpr int IdList = 2959;

    explicit XMSDialog(const UiText& caption = "Multi selection dialog", QWidget* parent = nullptr);

    /// After OK one byte per entry, 1 if it is selected.
    std::vector<std::uint8_t> selection;
    int selectedCount = 0;

protected:
    void OnInitDialog() override;
};

/// One entry of a list, also by double-click.
class XSelectionDialog : public ListSelectionDialog {
public:
    static constexpr int IdList = 102;
    static constexpr int IdEdit = 104;

    /// SetInitialSize gives it another size.
    explicit XSelectionDialog(const UiText& caption = "Select item", QWidget* parent = nullptr);

    /// No Cancel button.
    bool singleAnswer = false;
    /// Shows an edit line for `editText`.
    bool showEdit = false;
    QString editText;
    /// The entry selected first; after OK the chosen one, -1 for none.
    int index = 0;

protected:
    void OnInitDialog() override;
};
