#pragma once

// The lines of the batch manager's files: a tag, a colon, and fields with tabs between them. Within a field, '%' and
// control characters are written as '%' and two hexadecimal digits. Any thread.

#include "common/format.h"

#include <QByteArray>
#include <QStringList>

#include <vector>

/// With its CR LF.
QByteArray FormatTaggedLine(const char* tag, std::initializer_list<FormatArgument> fields = {});

struct TaggedLine {
    QByteArray tag;
    QStringList fields;

    // Empty or 0 for a field that the line lacks.
    QString TextAt(int index) const { return fields.value(index); }
    int IntAt(int index) const { return fields.value(index).toInt(); }
    bool FlagAt(int index) const { return IntAt(index) != 0; }
    double NumberAt(int index) const { return fields.value(index).toDouble(); }
};

/// A line without a colon is all tag.
std::vector<TaggedLine> ParseTaggedLines(const QByteArray& text);
