#pragma once

#include "common/geometry/rect.h"
#include "toolkit/paint/chart/pixel_line.h"

#include <QLine>

#include <cstdint>
#include <vector>

/// Finds out which pixels of an image many lines cover, far faster than they are drawn. Where they lie over each other,
/// a few horizontal lines take their place. One thread at a time.
///
///     cover.Begin(image);
///     for (each curve, the uppermost first) {
///         cover.BeginCurve(bounds);
///         for (each of its colours) {
///             cover.AddLine(from, to); // all of them
///             cover.TakeLines(lines);
///         }
///     }
class PixelCover {
public:
    void Begin(QSize image);
    /// What lies below the curves before it is left out, and what adds nothing to `full`, which was drawn earlier. All
    /// of its lines lie within the bounds.
    void BeginCurve(const Rect& bounds, const Rect& full = {});

    void AddDot(QPoint at)
    {
        if (IsInImage(at))
            *PixelAt(at) |= Covered;
    }
    /// Covers what QPainter draws with a solid pen of one pixel.
    void AddLine(QPoint from, QPoint to)
    {
        if (m_full.Contains({from.x(), from.y()}) && m_full.Contains({to.x(), to.y()})) {
            ++m_linesSpared;
            return;
        }
        if (IsInImage(from) && IsInImage(to))
            Cover({from * PixelLine::Unit, to * PixelLine::Unit});
        else
            CoverPart(from, to);
    }

    /// Where further lines of this colour add nothing. Whoever leaves them out himself says how many there were.
    const Rect& Full() const { return m_full; }
    void Spare(int lines) { m_linesSpared += lines; }
    /// The same for the whole curve, after its last colour.
    const Rect& FullOfCurve() const { return m_hiddenBelow; }

    /// Adds lines that cover the same pixels. The next ones have another colour.
    void TakeLines(std::vector<QLine>& lines);

private:
    // The bits of a pixel.
    static constexpr std::uint8_t Covered = 1;
    static constexpr std::uint8_t OtherColor = 2; ///< the curve has it in a colour that may lie below this one
    static constexpr std::uint8_t Hidden = 4;     ///< a curve above has it, or it is outside the image

    bool IsInImage(QPoint at) const
    {
        return static_cast<unsigned>(at.x()) < static_cast<unsigned>(m_image.width()) &&
               static_cast<unsigned>(at.y()) < static_cast<unsigned>(m_image.height());
    }
    std::uint8_t* PixelAt(QPoint at) { return &m_pixels[(at.y() - m_area.top) * m_width + at.x() - m_area.left]; }
    void Cover(const PixelLine& line);
    void CoverPart(QPointF from, QPointF to);
    bool IsFull(const Rect& area);
    void FindFullArea(QPoint around);

    QSize m_image;
    Rect m_area; ///< of the image, with a margin
    std::ptrdiff_t m_width = 0;
    std::vector<std::uint8_t> m_pixels; ///< rows of the area
    Rect m_bounds;                      ///< of the curve, within the area
    Rect m_full;                        ///< see `Full`
    Rect m_hidden;                      ///< where those of the whole curve do not
    Rect m_hiddenBelow;                 ///< the same for the next curve
    int m_linesToSearch = 0;            ///< until another such place is looked for
    int m_linesSpared = 0;              ///< since the last search
    std::vector<std::uint8_t> m_shown;  ///< of one row
};
