#include "features/user_admin/ui/login/automatic_logout.h"

#include "common/time/time_zone.h"
#include "support/test_clock.h"

#include <gtest/gtest.h>

TEST(AutomaticLogout, SparesWhoIsWorkingAsSummerTimeBegins)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    TestClock clock;
    clock.Set(2027, 3, 28, 1, 59, 59);
    AutomaticLogout logout;
    logout.NoteActivity();
    clock.Advance(1);
    clock.SetZoneOffset(SecondsPerHour);
    logout.Check(10);
    EXPECT_FALSE(logout.IsUnderWay());
    clock.Advance(11);
    logout.Check(10);
    EXPECT_TRUE(logout.IsUnderWay());
}
