#pragma once

#include "common/numbers/value_format.h"
#include "features/export/export_rows.h"

// What stands before the rows of an export. GUI thread.

/// All lines of an export file up to its first row, in the form of `ToStoredText`, as are the cells below.
QByteArray FormatExportHeader(CProject& project, const ExportSettings& settings, const ExportRows& rows);

/// Between double quotes, with those inside it doubled.
QByteArray QuoteCell(const QString& text);

/// What is written in place of a value that is not valid.
QByteArray InvalidCellText(const ExportSettings& settings);

// The file and the listing share the following.

struct LabelledText {
    QString label;
    QString text;
};

/// Company, group and operator, as far as they are given.
std::vector<LabelledText> ProjectInfoFields(const CProject& project);
QStringList ProjectInfoLines(const CProject& project);

struct BatchSignatureTexts {
    QString title;
    QString state;
    QString time;        ///< empty while not signed
    QString particulars; ///< user, user ID, verdict and comment, separated by ';'
};

struct BatchTexts {
    std::vector<LabelledText> fields; ///< the batch's name first
    std::vector<LabelledText> identifiers;
    std::vector<BatchSignatureTexts> signatures;
};

/// Nothing unless the project was read from a batch file.
std::optional<BatchTexts> DescribeBatch(const CProject& project);

/// The result of the reference measurement that belongs to the channel's mode; nothing when it is not valid.
std::optional<QString> ReferenceValueText(const Channel& channel);

inline constexpr int ExportWidthBesideDecimals = 9;

/// As the file has it: with all digits, the channel's decimals, and no blanks.
ValueText FormatExportValue(double value, int decimals);
