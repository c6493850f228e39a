#pragma once

#include <QDateTime>

#include <optional>

// A date counts days since 30 December 1899. Its fraction is the time of day, also where the days are negative.

namespace vbs {

/// Raises an overflow outside the years 100 to 9999.
double CheckedDate(double days);

/// The wall-clock fields, marked UTC, rounded to whole seconds unless asked otherwise.
QDateTime SplitDate(double days, bool withMilliseconds = false);
double JoinDate(QDate date, QTime time = QTime(0, 0));
double JoinDate(const QDateTime& time);
QDate DayZero();
/// 0 to 29 are years of this century, 30 to 99 of the last.
int WidenYear(int year);

QString ShortDateText(QDate date);
QString LongTimeText(QTime time);
/// Without the date on day zero, and without the time at midnight.
QString DateText(double days);
/// Takes the locale's order first, and any other that gives a date.
std::optional<double> ParseDate(const QString& text, bool monthFirst = false);

} // namespace vbs
