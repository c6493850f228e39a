#pragma once

#include <QPoint>
#include <QSize>

#include <cstdlib>
#include <utility>

/// The pixels that QPainter draws for a line with a solid pen of one pixel: one for each step along the longer side.
struct PixelLine {
    /// The ends of a line are counted in parts of a pixel.
    static constexpr int UnitBits = 6;
    static constexpr int Unit = 1 << UnitBits;
    /// Of the height above a row's edge.
    static constexpr int FractionBits = 16;
    /// One that is cut off at the edge of an image may leave it, and its way, by this.
    static constexpr int Margin = 3;

    bool steep = false; ///< the steps go from row to row, and heights are columns
    int first = 0;
    int last = -1;
    int start = 0; ///< the height at the first step
    int slope = 0; ///< what each step adds to it

    PixelLine(QPoint from, QPoint to) : steep(std::abs(to.x() - from.x()) < std::abs(to.y() - from.y()))
    {
        constexpr double One = 1 << FractionBits;
        if (steep) {
            from = from.transposed();
            to = to.transposed();
        }
        if (from.x() > to.x())
            std::swap(from, to);
        if (from.x() == to.x())
            return;
        slope = static_cast<int>((to.y() - from.y()) * One / (to.x() - from.x()));
        first = from.x() >> UnitBits;
        last = to.x() >> UnitBits;
        // Where it rises, a line changes its row in the middle of a step, else at the start of one.
        const int lead = first * Unit - from.x() + (slope > 0 ? Unit : Unit / 2);
        start = from.y() * (1 << (FractionBits - UnitBits)) - (slope >> 1) + (lead * slope >> UnitBits);
    }

    static QPoint ToUnits(QPointF at) { return {static_cast<int>(at.x() * Unit), static_cast<int>(at.y() * Unit)}; }
    int HeightAt(int step) const { return (start + (step - first) * slope) >> FractionBits; }
};

/// Moves the ends of a line to where QPainter cuts it off. False when it lies outside the image.
bool CutLineToImage(QPointF& from, QPointF& to, QSize image);
