#pragma once

#include <QByteArray>
#include <QString>

/// How many old output files of one kind are kept in a folder.
struct FileRetentionRule {
    enum class Mode {
        KeepAll = 0,
        KeepLastFiles = 1,
        KeepLastPeriod = 2
    };
    enum class Unit {
        Hours = 0,
        Days = 1,
        Weeks = 2,
        Months = 3
    };

    Mode mode = Mode::KeepAll;
    int keepCount = 10;
    int period = 1;
    Unit periodUnit = Unit::Months;

    bool operator==(const FileRetentionRule&) const = default;

    /// The four numbers, separated by commas, without line end.
    QByteArray Format() const;
    /// Fields that the text lacks stay as they are.
    void Parse(QByteArrayView text);
    /// A month counts 31 days.
    double PeriodSeconds() const;
    /// Beside a file that was just written: deletes the matching ones that the rule does not keep and returns their
    /// number.
    int Apply(const QString& newFile, const QString& pattern) const;
};
