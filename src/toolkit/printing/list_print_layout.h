#pragma once

#include "common/geometry/color.h"

#include <QFont>
#include <QRect>

class QPainter;

/// A page layout as far as printing a list needs it. Pages count from 1. The implementation keeps the variable texts
/// and, for a multi-frame layout, the time range and frame list.
class ListPrintLayout {
public:
    struct FrameFont {
        QFont font;
        Color textColor{};
    };

    /// Where a multi-frame print run stands.
    struct MultiFramePage {
        int layoutPage;
        int printPass;
        int firstFramePage;
        int pageCount;
    };

    virtual ~ListPrintLayout() = default;

    virtual int PageCount() const = 0;
    virtual bool IsLandscape() const = 0;
    virtual bool IsMultiFrame() const = 0;
    /// The number of output frames on a page.
    virtual int CountFrames(int page) const = 0;
    /// The page of the first output frame that the automatic search finds; 1 when there is none.
    virtual int GetFirstFramePage() const = 0;
    /// The page's output frame in device units; the printable page when it has none.
    virtual QRect GetLayoutFrameRect(const QPainter& painter, int page) const = 0;
    /// The font of the page's output frame, or `fallback`.
    virtual FrameFont CreateLayoutFrameFont(int page, const FrameFont& fallback) const = 0;

    /// Draws the page's static items and returns the number of its output frames.
    virtual int PrintLayout(QPainter& painter, const QString& printId, int page) = 0;
    virtual void PrintLayoutPageNumber(QPainter& painter, int page, int total) = 0;

    /// Called at the start of each run of a multi-frame layout.
    virtual void PrepareMultiFramePrint(QPainter& painter) = 0;
    /// Prints the graphic frames, sets the page total and tells whether the layout page is complete.
    virtual bool PrintMultiFramePage(QPainter& painter, const MultiFramePage& page, int& pageTotal) = 0;
};
