#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <array>
#include <optional>
#include <vector>

// The polynomial file (".pol") and the user function file (".mat"): 500 records of fixed size each, which formulas
// call as P1 to P500 and F1 to F500.

inline constexpr int FormulaTableSize = 500;

struct PolynomialPair {
    float x = 0;
    float y = 0;
    float weight = 0; ///< 0 to 999

    bool operator==(const PolynomialPair&) const = default;
};

struct PolynomialRecord {
    static constexpr int Size = 392;
    static constexpr int MaxCoefficients = 10;
    static constexpr int MaxPairs = 20;
    static constexpr int MaxCommentLength = 79;

    TimeValue creationTime = 0;
    int pairCount = 0;        ///< 0 when the polynomial is given by its coefficients
    int coefficientCount = 0; ///< the power plus one
    std::array<float, MaxCoefficients> coefficients{};
    /// With `pairCount` 0 the first holds XMin and XMax of the curve window, the second YMin and YMax.
    std::array<PolynomialPair, MaxPairs> pairs{};
    QString comment;

    bool operator==(const PolynomialRecord&) const = default;
};

struct UserFunctionRecord {
    static constexpr int Size = 308;
    static constexpr int MaxFormulaLength = 199;
    static constexpr int MaxCommentLength = 79;

    TimeValue creationTime = 0;
    QString formula; ///< empty when the function is not defined
    QString comment;
    int parameterCount = 0; ///< A, B, C ...

    bool operator==(const UserFunctionRecord&) const = default;
};

/// y = x, based on two pairs.
PolynomialRecord DefaultPolynomial(TimeValue creationTime);

/// Fits the coefficients to the pairs. Returns the fit's standard deviation; none, with the record unchanged, when the
/// pairs do not fix the polynomial.
std::optional<double> FitPolynomialRecord(PolynomialRecord& record);

double EvaluatePolynomialRecord(const PolynomialRecord& record, double x);

/// One record, numbered from 1, with its counts bounded. None when the file cannot be read or ends before it.
std::optional<PolynomialRecord> ReadPolynomialRecord(const QString& path, int number);
std::optional<UserFunctionRecord> ReadUserFunctionRecord(const QString& path, int number);

/// Always 500 records: those that a short file lacks are empty. None when the file cannot be read.
std::optional<std::vector<PolynomialRecord>> ReadPolynomialFile(const QString& path);
std::optional<std::vector<UserFunctionRecord>> ReadUserFunctionFile(const QString& path);

/// Replaces the file by 500 records, filling up with empty ones. A failure leaves the old file.
bool WritePolynomialFile(const QString& path, const std::vector<PolynomialRecord>& records);
bool WriteUserFunctionFile(const QString& path, const std::vector<UserFunctionRecord>& records);

/// Writes a file of default records.
bool CreatePolynomialFile(const QString& path);
bool CreateUserFunctionFile(const QString& path);

/// The same after asking for the name, for the "Create new files" command. GUI thread.
void CreatePolynomialFile();
void CreateUserFunctionFile();
