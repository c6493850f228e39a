#include "toolkit/printing/paint/column_fitting.h"

#include <algorithm>

namespace {

constexpr int NarrowestText = 10; // characters

} // namespace

bool IsWording(const QString& text)
{
    return !text.isEmpty() && text.front().isLetter();
}

void FitColumns(std::vector<PrintedColumn>& columns, int paperWidth, int character)
{
    int room = paperWidth;
    for (const PrintedColumn& column : columns)
        room -= column.width;
    if (columns.empty() || room >= 0)
        return;

    const int lastWidth = columns.back().width;
    for (PrintedColumn& column : columns) {
        room += column.width;
        column.width = std::min(column.width, column.neededWidth);
        room -= column.width;
    }
    const auto cuttableWidth = [](const PrintedColumn& column) { return column.mayBeCut ? column.width : 0; };
    for (; room < 0; room += character) {
        PrintedColumn& widest = *std::ranges::max_element(columns, {}, cuttableWidth);
        if (cuttableWidth(widest) <= NarrowestText * character)
            return;
        widest.width -= character;
    }
    columns.back().width = std::min(lastWidth, columns.back().width + room);
}
