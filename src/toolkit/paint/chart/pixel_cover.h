#pragma once

#include "common/geometry/rect.h"

#include <QLine>

#include <cstdint>
#include <vector>

/// Finds out which pixels of an image many lines cover, far faster than they are drawn. Where they lie over each other,
/// a few horizontal lines take their place. One thread at a time.
class PixelCover {
public:
    /// For an image of that size, and lines that all lie within the bounds.
    void Begin(QSize image, const Rect& bounds);

    void AddDot(QPoint at)
    {
        if (IsInImage(at))
            *PixelAt(at) = Covered;
    }
    /// Covers what QPainter draws with a solid pen of one pixel.
    void AddLine(QPoint from, QPoint to)
    {
        if (m_full.Contains({from.x(), from.y()}) && m_full.Contains({to.x(), to.y()}))
            return;
        if (IsInImage(from) && IsInImage(to))
            Cover({from.x() * Unit, from.y() * Unit}, {to.x() * Unit, to.y() * Unit});
        else
            CoverPart(from, to);
        if (--m_linesToSearch <= 0)
            FindFullArea(to);
    }

    /// Adds lines that cover the same pixels, and forgets these.
    void TakeLines(std::vector<QLine>& lines);

private:
    static constexpr std::uint8_t Covered = 1;
    /// The ends of lines are counted in parts of a pixel.
    static constexpr int UnitBits = 6;
    static constexpr int Unit = 1 << UnitBits;

    bool IsInImage(QPoint at) const
    {
        return static_cast<unsigned>(at.x()) < static_cast<unsigned>(m_image.width()) &&
               static_cast<unsigned>(at.y()) < static_cast<unsigned>(m_image.height());
    }
    std::uint8_t* PixelAt(QPoint at) { return &m_pixels[(at.y() - m_area.top) * m_width + at.x() - m_area.left]; }
    void Cover(QPoint from, QPoint to);
    void CoverPart(QPointF from, QPointF to);
    bool IsFull(const Rect& area);
    void FindFullArea(QPoint around);

    QSize m_image;
    Rect m_area; ///< of the pixels that are looked at
    std::ptrdiff_t m_width = 0;
    std::vector<std::uint8_t> m_pixels; ///< rows of the area; between two uses nothing is covered
    Rect m_full;                        ///< where every pixel is covered, so that further lines add nothing
    int m_linesToSearch = 0;            ///< until another such place is looked for
};
