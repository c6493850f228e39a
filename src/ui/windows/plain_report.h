#pragma once

#include <QList>
#include <QSize>
#include <QStringList>

class MDIFrame;

/// A table of ready texts.
struct PlainReport {
    QString title;
    QStringList columns;
    QList<int> columnWidths; ///< in characters
    QStringList lines;       ///< cells separated by tabs
    QSize size;
};

/// Shows it in a window from which it can be exported and printed. Null without a main window. GUI thread only.
MDIFrame* ShowPlainReport(const PlainReport& report);
