#pragma once

#include "common/time/locale_settings.h"

#include <QLocale>

#include <optional>

namespace vbs {

/// How a script writes and reads numbers and dates.
struct Locale {
    int id = 0; ///< as GetLocale gives it
    LocaleSettings settings;
    QLocale names; ///< months, days, currency
    bool twelveHours = false;

    QChar Decimal() const { return QLatin1Char(settings.decimalSeparator); }
    QChar Group() const { return QLatin1Char(settings.decimalSeparator == ',' ? '.' : ','); }
};

Locale UserLocale();
/// By number, or by a name such as "de-de".
std::optional<Locale> FindLocale(const QString& nameOrId);

/// That of the script which runs on this thread.
Locale& CurrentLocale();

/// Gives a run the user's locale, and afterwards the enclosing run its own.
class LocaleScope {
public:
    LocaleScope() : m_outer(std::exchange(CurrentLocale(), UserLocale())) {}
    ~LocaleScope() { CurrentLocale() = m_outer; }

private:
    Locale m_outer;
};

} // namespace vbs
