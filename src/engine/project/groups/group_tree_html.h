#pragma once

#include <QString>

class CProject;

/// A click calls the page's `function` with "argument#path" for a group and "argument!number" for a channel.
struct GroupTreeHtmlStyle {
    QString groupClass;
    QString channelClass;
    QString function;
    QString argument;
};

/// The project's channel groups as nested list items. Names are escaped. GUI thread.
QString BuildGroupTreeHtml(const CProject& project, const GroupTreeHtmlStyle& style);
