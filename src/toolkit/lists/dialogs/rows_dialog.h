#pragma once

#include "toolkit/dialogs/x_dialog.h"

/// Any number of rows of a table, highlighted or ticked: the window behind SelectRows.
class RowsDialog : public XDialog {
public:
    static constexpr int IdList = 102;

    explicit RowsDialog(const RowsPrompt& prompt, QWidget* parent = nullptr);

    /// After OK, in ascending order.
    QList<int> chosenRows;
};
