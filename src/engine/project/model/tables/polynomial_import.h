#pragma once

#include "engine/project/model/tables/formula_tables.h"

#include <QByteArrayView>

#include <span>

/// How a text file holds the coefficients of polynomials, one polynomial in each line.
struct PolynomialImportSettings {
    static constexpr int ColumnCount = 11;
    // What a column holds.
    static constexpr int Ignored = 0;
    static constexpr int FirstCoefficient = 1;
    static constexpr int Comment = FirstCoefficient + PolynomialRecord::MaxCoefficients;

    int linesToSkip = 0;
    int charactersToSkip = 0; ///< at the start of each line
    bool decimalComma = false;
    int endOfLine = '\n';
    int delimiter = ';';
    int firstPolynomial = 1;
    int lastPolynomial = FormulaTableSize;
    std::array<int, ColumnCount> columns{FirstCoefficient, FirstCoefficient + 1, FirstCoefficient + 2};

    bool operator==(const PolynomialImportSettings&) const = default;
};

/// The settings of the last import, kept in the working folder; the defaults when there are none to be trusted.
PolynomialImportSettings LoadPolynomialImportSettings();
bool SavePolynomialImportSettings(const PolynomialImportSettings& settings);

/// Replaces records by the lines of `content`, but for blank ones. Returns how many.
int ImportPolynomials(QByteArrayView content, const PolynomialImportSettings& settings,
                      std::span<PolynomialRecord> records);

/// Makes it a polynomial of `count` coefficients, all 0, with the default ranges of the curve window.
void ResetToCoefficients(PolynomialRecord& record, int count);
