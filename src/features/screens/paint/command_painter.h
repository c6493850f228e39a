#pragma once

#include "features/screens/paint/command.h"
#include "toolkit/printing/paint/page_content.h"

#include <functional>

// One painter for the window and for paper. GUI thread only.

enum class ScreenTarget {
    Window,
    Editor,
    Printer
};

/// The current page, in design pixels. Commands that have a window of their own are left out.
void DrawCommandList(QPainter& painter, const SWCmdArrayInfo& list, ScreenTarget target);

/// The process window on one page, as large as the output area allows.
class ScreenPrintout : public PageContent {
public:
    /// `draw` paints in design pixels.
    ScreenPrintout(QSize designSize, std::function<void(QPainter&)> draw) : m_size(designSize), m_draw(std::move(draw))
    {
    }

    int Paginate(QPainter&, const OutputArea&, const OutputArea&) override { return m_size.isEmpty() ? 0 : 1; }
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool NumbersPlainPages() const override { return false; }

private:
    QSize m_size;
    std::function<void(QPainter&)> m_draw;
};
