#pragma once

#include "common/geometry/rect.h"
#include "toolkit/paint/text_drawing.h"

#include <QString>

#include <vector>

class QPainter;
struct Channel;
struct GraphState;

/// The values of all shown channels at the cursors, measured for one font. Make one for each use: it points at the
/// project's channels. GUI thread.
class CursorTable {
public:
    /// In the painter's font.
    CursorTable(const GraphState& state, const QPainter& painter);

    int ListedCount() const { return static_cast<int>(m_channels.size()); }
    int HeaderHeight() const { return m_cell.height + m_cell.height / 2; }
    int RowsFit(int height) const;

    /// Gives the y below the last row.
    int Draw(QPainter& painter, const Rect& area, int topRow) const;

private:
    int LineHeight() const { return m_cell.height + m_cell.height / 10; }
    int TagX() const;
    int CommentX() const;
    int ValueX(int column) const;
    void DrawHeader(QPainter& painter, Point origin) const;
    void DrawRow(QPainter& painter, Point origin, const Channel& channel) const;

    const GraphState& m_state;
    std::vector<Channel*> m_channels;
    CharCell m_cell;
    int m_nameWidth = 0;
    int m_tagWidth = 0;
    int m_commentWidth = 0;
    int m_valueColumnWidth = 0;
};

/// Prints the table into the upper half of the area at most, and gives what is left.
Rect PrintCursorTable(const GraphState& state, QPainter& painter, const Rect& area);
