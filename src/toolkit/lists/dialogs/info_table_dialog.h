#pragma once

#include "common/geometry/color.h"
#include "toolkit/dialogs/x_dialog.h"

#include <vector>

/// A read-only table. `lines` holds the headings, then one line for each row; cells are separated by line feeds.
class DialogInfoTable : public XDialog {
public:
    static constexpr int IdList = 102;

    /// An empty caption or OK text keeps the standard one.
    DialogInfoTable(const UiText& caption, const QStringList& lines, const std::vector<int>& columnWidths,
                    const UiText& okText = {}, QWidget* parent = nullptr);

    /// A cell with a background colour of its own.
    static QString ColoredCell(const QString& text, Color background);
};
