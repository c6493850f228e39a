#pragma once

#include "engine/project/import/ascii_import_settings.h"

#include <optional>

class TextLines;

/// How the rows of a file that the program has exported are to be read.
struct ExportLayout {
    AsciiImportSettings settings = {};
    bool hasSeconds = false; ///< Since some start, in the first cell.
    int leadingCells = 0;    ///< Of seconds or events, before the values.
    /// By its header. Other programs' rows may look alike.
    bool isCertain = false;
    std::int64_t position = 0; ///< Of the first row.
};

/// Whether dates have the month before the day.
bool IsMonthFirst(const AsciiImportSettings& settings);

/// Looks for one from the next line on. The settings tell what it does not: the order of a date and the sample rate.
std::optional<ExportLayout> FindExportLayout(TextLines& lines, const AsciiImportSettings& settings);
