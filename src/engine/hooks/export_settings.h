#pragma once

#include "engine/project/model/settings/automation_settings.h"

#include <QByteArray>
#include <QStringList>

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

enum class ExportReduction : std::int32_t {
    Average,
    EveryNth
};

/// The time column. Higher numbers have none either, but keep the separator before the first cell.
enum class ExportIndex : std::int32_t {
    DateAndTime,
    DateTime,
    Time,
    Seconds,
    None
};

enum class ExportHeaderLayout : std::int32_t {
    Columns,
    Rows
};

/// What stands before the rows of an export.
struct ExportHeaderItems {
    bool projectInfo = false;
    bool batchInfo = false;
    bool number = true;
    bool device = false;
    bool name = false;
    bool unit = true;
    bool comment = false;
    bool tag = false;
    bool displayRange = false;
    bool formula = false;
    bool userColumns = false;
    bool referenceValue = false;
    bool dataHeader = false;

    bool operator==(const ExportHeaderItems&) const = default;
};

/// How recorded data is exported. Other exports take the type and the separator.
struct ExportSettings {
    static constexpr int MaxScansPerRow = 99999;

    ExportType type = ExportType::TabSeparated;
    ExportSeparator separator = ExportSeparator::Comma; ///< for `ExportType::Ascii`
    ExportIndex index = ExportIndex::DateAndTime;
    ExportReduction reduction = ExportReduction::Average;
    int scansPerRow = 1;
    ExportHeaderItems items = {};
    ExportHeaderLayout headerLayout = ExportHeaderLayout::Columns;
    bool events = false;
    InvalidDataOutput invalidOutput = InvalidDataOutput::Text;
    QString invalidText = QStringLiteral("*****");
    float invalidValue = 99999;
    QStringList headerLines = {};

    bool operator==(const ExportSettings&) const = default;
};

// All of these: any thread.

/// From "#export.inf" in the export folder; the defaults without that file.
ExportSettings LoadExportDefaultSettings();
bool SaveExportDefaultSettings(const ExportSettings& settings);

/// Without the dot.
QString GetExportFileExtension(ExportType type);
char GetExportSeparator(const ExportSettings& settings);
char GetExportDecimalPoint(const ExportSettings& settings);

// These take code-page text with ';' between the columns and '.' in the numbers.
[[nodiscard]] QByteArray ApplyExportSeparator(const ExportSettings& settings, QByteArray text);
/// Decimal point and separator.
[[nodiscard]] QByteArray FormatExportLine(const ExportSettings& settings, QByteArray text);
