#pragma once

#include <QByteArray>
#include <QList>
#include <QStringList>

/// A place that readers can jump to.
struct PdfHeading {
    QString title;
    int level = 1; ///< a chapter is 1
    int page = 0;
    double top = 0;           ///< in points, from the bottom of the page
    QStringList destinations; ///< the names under which a reader is told to open it
};

/// Adds bookmarks and named destinations to a file of QPdfWriter, which has neither, and turns its links to `#name`
/// into jumps. Empty when the file is not as that class writes it.
QByteArray AddNavigation(QByteArray pdf, const QList<PdfHeading>& headings);
