#pragma once

#include <QRect>
#include <QString>

#include <vector>

class QPainter;

/// A column of a table on paper. All lengths are in one unit of the caller's.
struct PrintedColumn {
    int width = 0;
    int neededWidth = 0;   ///< for all that it holds
    bool mayBeCut = false; ///< it holds wording, of which the beginning will do
};

/// Numbers and times are none: cut, they would tell something else.
bool IsWording(const QString& text);

/// For a table that is wider than the paper: takes from its columns what they do not need, then cuts the longest texts,
/// so that no column is lost while there is room for the others. `character` is the width of one. Without that room the
/// table stays wider, for `CondenseTable`.
void FitColumns(std::vector<PrintedColumn>& columns, int paperWidth, int character);

/// Makes the painter draw narrower where a table is wider than its area. Gives the area in the painter's new pixels.
QRect CondenseTable(QPainter& painter, QRect area, int tableWidth);
