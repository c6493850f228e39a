#include "features/vbscript/values/locale.h"

namespace vbs {

namespace {

constexpr int UnitedStates = 1033;

constexpr std::pair<int, const char*> KnownLocales[] = {
    {1028, "zh_TW"}, {1029, "cs_CZ"}, {1030, "da_DK"}, {1031, "de_DE"}, {1032, "el_GR"}, {1033, "en_US"},
    {1034, "es_ES"}, {1035, "fi_FI"}, {1036, "fr_FR"}, {1038, "hu_HU"}, {1040, "it_IT"}, {1041, "ja_JP"},
    {1042, "ko_KR"}, {1043, "nl_NL"}, {1044, "nb_NO"}, {1045, "pl_PL"}, {1046, "pt_BR"}, {1048, "ro_RO"},
    {1049, "ru_RU"}, {1050, "hr_HR"}, {1051, "sk_SK"}, {1053, "sv_SE"}, {1055, "tr_TR"}, {1060, "sl_SI"},
    {2052, "zh_CN"}, {2055, "de_CH"}, {2057, "en_GB"}, {2058, "es_MX"}, {2060, "fr_BE"}, {2067, "nl_BE"},
    {2070, "pt_PT"}, {3079, "de_AT"}, {3081, "en_AU"}, {3082, "es_ES"}, {3084, "fr_CA"}, {4105, "en_CA"},
    {4108, "fr_CH"}, {6153, "en_IE"}};

bool HasTwelveHours(const QLocale& locale)
{
    return locale.timeFormat(QLocale::ShortFormat).contains("ap", Qt::CaseInsensitive);
}

Locale Describe(int id, const QLocale& names)
{
    Locale locale{.id = id, .names = names, .twelveHours = HasTwelveHours(names)};
    const QString date = names.dateFormat(QLocale::ShortFormat);
    locale.settings.dateOrder = date.startsWith('y')   ? DateOrder::YearMonthDay
                                : date.startsWith('M') ? DateOrder::MonthDayYear
                                                       : DateOrder::DayMonthYear;
    locale.settings.dateSeparator = date.contains('/') ? '/' : date.contains('-') ? '-' : '.';
    locale.settings.decimalSeparator = names.decimalPoint() == "," ? ',' : '.';
    locale.settings.firstDayOfWeek = names.firstDayOfWeek() - Qt::Monday;
    if (names.firstDayOfWeek() == Qt::Sunday)
        locale.settings.firstWeekRule = FirstWeekRule::ContainsFirstDay;
    return locale;
}

} // namespace

Locale UserLocale()
{
    static const Locale system =
        FindLocale(QLocale::system().name()).value_or(Describe(UnitedStates, QLocale("en_US")));
    Locale locale = system;
    locale.settings = TheLocaleSettings();
    locale.twelveHours = system.twelveHours && locale.settings.dateOrder == DateOrder::MonthDayYear;
    return locale;
}

std::optional<Locale> FindLocale(const QString& nameOrId)
{
    const QString wanted = QLocale(nameOrId).name();
    for (const auto& [id, name] : KnownLocales) {
        if (id == nameOrId.toInt() || wanted == name)
            return Describe(id, QLocale(name));
    }
    return std::nullopt;
}

Locale& CurrentLocale()
{
    thread_local Locale locale = UserLocale();
    return locale;
}

} // namespace vbs
