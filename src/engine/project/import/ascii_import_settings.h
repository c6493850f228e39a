#pragma once

// The layout of a text file of measured values, and the forms in which it is stored and handed to scripts. Any thread.

#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>

#include <array>

class TextCursor;

enum class TimeFieldKind : int {
    Second,
    Minute,
    Hour,
    Day,
    Month,
    Year2,
    Year4,
    Unused
};

enum class DecimalChar : int {
    Point,
    Comma
};

/// A line is: `lineSkip` characters, all up to `startChar`, six date and time fields each with its skip, the values.
struct AsciiImportSettings {
    static constexpr int TimeFieldCount = 6;

    int startChar = 0; ///< 0: none.
    int delimiter = ';';
    int endOfLine = '\n';
    DecimalChar decimalChar = DecimalChar::Point;
    std::array<TimeFieldKind, TimeFieldCount> fieldKinds{TimeFieldKind::Day,    TimeFieldKind::Month,
                                                         TimeFieldKind::Year2,  TimeFieldKind::Hour,
                                                         TimeFieldKind::Minute, TimeFieldKind::Second};
    int headerLines = 0;
    bool useDateTime = true;
    int lineSkip = 0;
    std::array<int, TimeFieldCount> fieldSkips{1, 1, 1, 1, 1, 1};
    double sampleRate = 10;  ///< Seconds between lines without date and time.
    TimeValue startTime = 0; ///< Of the first such line; 0: now. Set by scripts, and not stored.
    QString scriptPath = {};
    /// Where a line has fewer values than the file has columns, blanks before the first stand for one of its own. So
    /// have devices of former versions counted, for which alone it is stored.
    bool beginsWithBlankColumn = false;
    int columns = 0; ///< As far as they are known.

    bool operator==(const AsciiImportSettings&) const = default;
};

/// For files that are written as the user writes dates and numbers.
AsciiImportSettings PresetAsciiImportSettings();

QByteArray FormatAsciiImportSettings(const AsciiImportSettings& settings);
/// Moves the cursor past the settings' lines. What they lack keeps its value.
void ParseAsciiImportSettings(AsciiImportSettings& settings, TextCursor& text);

/// With the CRC trailer.
bool WriteAsciiImportSettings(const AsciiImportSettings& settings, const QString& path);
/// A file that is missing or was changed by hand leaves the settings as they are.
void ReadAsciiImportSettings(AsciiImportSettings& settings, const QString& path);

/// One value to a line.
QString FormatAsciiImportParameters(const QString& filePath, const QString& projectPath,
                                    const AsciiImportSettings& settings);
/// Takes over a text of that form, but for the project's path. One with too few lines changes nothing.
void ApplyAsciiImportScriptResult(const QString& text, QString& filePath, AsciiImportSettings& settings);
