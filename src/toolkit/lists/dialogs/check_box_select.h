#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <vector>

struct CheckBoxSelectInfo {
    bool state = false;
    QStringList texts{}; ///< One for each column.
    int value = 0;       ///< The caller's own.
};

/// A table with a check box in each row. Set the fields, call DoModal() and, after OK, read the rows' states.
class XCheckBoxSelect : public XDialog {
public:
    static constexpr int IdList = 102;

    struct Column {
        UiText heading{};
        int width = 200;
    };

    explicit XCheckBoxSelect(const UiText& caption = {}, QWidget* parent = nullptr);

    std::vector<Column> columns; ///< One at first.
    std::vector<CheckBoxSelectInfo> rows;
    /// Added to the width that the columns need.
    int widthChange = 0;

protected:
    void OnInitDialog() override;
};
