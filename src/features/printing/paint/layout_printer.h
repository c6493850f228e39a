#pragma once

// Draws the pages of a layout on a printer. Most printouts need none of this, only PrintPages. GUI thread only.

#include "features/printing/paint/layout.h"
#include "toolkit/printing/paint/page_layout.h"

#include <QStringList>

/// The pixels onto which the layout's page is stretched: the printable page, unless the paper is much larger.
QSize GetLayoutPrintArea(const Layout& layout, const QPainter& painter);

/// Draws the page's static items and the boxes of its output frames, and counts these. `inputTexts` has one text for
/// each input field of the layout.
int PrintLayout(QPainter& painter, const Layout& layout, int page, const PrintScope& scope,
                const QStringList& inputTexts = {});

QRect GetLayoutFrameRect(const QPainter& painter, const Layout& layout, const LayoutItem& frame);
QFont CreateLayoutItemFont(const QPainter& painter, const LayoutItem& item);
/// The frame's own font, or the standard one.
QFont CreateLayoutFrameFont(const QPainter& painter, const LayoutItem& frame);
OutputArea GetOutputArea(const QPainter& painter, const Layout& layout, const LayoutItem& frame);

/// If the layout asks for it.
void PrintLayoutPageNumber(QPainter& painter, const Layout& layout, int page, int total, const QString& suffix = {});
