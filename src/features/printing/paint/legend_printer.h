#pragma once

#include "common/geometry/rect.h"
#include "features/printing/paint/layout.h"
#include "toolkit/printing/paint/page_layout.h"

#include <map>

/// The legends of one page. Each goes on where the one before it has ended.
class LegendPrinter {
public:
    explicit LegendPrinter(const PrintScope& scope);

    /// The legends after a frame begin anew, and after a graphic frame list its channels.
    void FollowFrame(const LayoutItem& frame);
    void Print(QPainter& painter, const LayoutItem& legend, const Rect& rect);

private:
    void ListChannels(const std::vector<int>& numbers);
    void PrintRow(QPainter& painter, const LayoutItem& legend, const Channel& channel, const Rect& row);

    const PrintScope& m_scope;
    std::vector<const Channel*> m_channels;
    std::size_t m_next = 0;
    std::map<LegendColumn, int> m_widths; ///< in characters
};
