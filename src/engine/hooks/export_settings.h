#pragma once

#include <QByteArray>

#include <cstdint>

enum class ExportType : std::int32_t {
    TabSeparated = 3,
    Ascii = 4,
    Csv = 5
};

enum class ExportSeparator : std::int32_t {
    Comma,
    Semicolon,
    Tab
};

/// How exported text files separate their columns and write their numbers.
struct ExportSettings {
    ExportType type = ExportType::TabSeparated;
    ExportSeparator separator = ExportSeparator::Comma; ///< for `ExportType::Ascii`
};

/// From "#export.inf" in the export folder; the defaults without that file. Any thread.
ExportSettings LoadExportDefaultSettings();

/// Turns code-page text with ';' between the columns and '.' in the numbers into the chosen form.
[[nodiscard]] QByteArray FormatExportLine(const ExportSettings& settings, QByteArray text);
