#include "common/format.h"
#include "common/formula/upn.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/number_text.h"
#include "common/numbers/value_format.h"
#include "common/strings/characters.h"
#include "common/time/calendar.h"
#include "common/time/time_text.h"
#include "common/time/time_zone.h"
#include "support/test_folder.h"

#include <QLocale>
#include <QProcess>
#include <gtest/gtest.h>

#include <clocale>
#include <ctime>
#include <locale>

namespace {

/// For the leak checker: the C library never frees its copy of LOCPATH.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:argz_add_sep";
}

TEST(ForeignLocale, GermanChangesNoResult)
{
    ASSERT_EQ(QProcess::execute("localedef", {"-i", "de_DE", "-f", "ISO-8859-1", TestPath("de_DE")}), 0);
    qputenv("LOCPATH", TestFolder().toLocal8Bit());
    std::locale::global(std::locale("de_DE"));
    QLocale::setDefault(QLocale::German);
    ASSERT_STREQ(std::localeconv()->decimal_point, ",");

    double first = 0;
    float second = 0;
    EXPECT_EQ(ScanNumbers("1.5,2.25", first, second), 2);
    EXPECT_EQ(first + second, 3.75);
    EXPECT_EQ(ParseFloatValue(u"1.5") + ParseFloatValue(u"2,25"), 3.75);
    EXPECT_EQ(EvaluateUPN(PrepareUpnFormula("MAX(1.5,2.25)").value()).value, 2.25);
    EXPECT_EQ(FormatMeasurementValueString(1234.5, 8, 2), " 1234.50");
    EXPECT_EQ(FormatTrimmedDouble(1234.5, 3), "1234.5");
    EXPECT_EQ(Format("%d %g", 12345, 0.5), "12345 0.5");
    EXPECT_EQ(FormatDateTime(1735063509.25, TimeLayout::Seconds), "1735063509.2500");
    EXPECT_FALSE(IsValidNameText(u"é"));

    std::locale::global(std::locale::classic());
    QLocale::setDefault(QLocale::c());
}

TEST(ForeignLocale, TheTimeZoneChangesNoTimeValue)
{
    for (const auto& [zone, offset] : {std::pair("Europe/Berlin", 3600),
                                       {"America/Los_Angeles", -8 * 3600},
                                       {"Pacific/Chatham", 13 * 3600 + 2700}}) {
        SCOPED_TRACE(zone);
        qputenv("TZ", zone);
        tzset();
        InitTimeZone();
        EXPECT_EQ(AddTimeZoneShift(1735000000), 1735000000 + offset + RuntimeZoneOffset);

        EXPECT_EQ(MakeTimeValue({24, 12, 2024, 13, 5, 9}), 1735063509);
        EXPECT_EQ(GetWeekdayIndex(1735063509), 1);
        // Berlin's clocks skip this time.
        EXPECT_EQ(FormatDateTime(ParseDateTimeText(u"31.03.2024 02:30:00")), "31.03.2024 02:30:00");
    }
    qunsetenv("TZ");
}

} // namespace
