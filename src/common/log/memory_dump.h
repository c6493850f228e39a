#pragma once

// A block of memory as one readable line, for the flight recorder. Any thread.

#include <QByteArray>
#include <QString>

#include <source_location>

enum class DumpCharacters {
    None,
    Bytes,
    Wide, ///< 16 bits each
};

enum class DumpBrackets {
    None,
    Square,
    Curly,
    Angle
};

struct DumpFormat {
    int elementWidth = 1; ///< 2, 4 or 8 bytes; anything else counts as 1
    bool decimal = false;
    bool commas = false;
    int padding = 0; ///< blank elements at the end, so that the characters of a short line stand under those above
    DumpCharacters characters = DumpCharacters::None;
    DumpBrackets brackets = DumpBrackets::None;
};

/// Ends with CR LF.
QByteArray FormatDump(QByteArrayView data, const DumpFormat& format = {});

/// Records the heading, unless it is empty, and the dump as steps.
void TraceDump(QByteArrayView data, const DumpFormat& format = {}, const QString& heading = {},
               std::source_location where = std::source_location::current());
