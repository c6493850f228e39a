#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/acquisition/watchdog/watchdog.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "platform/library.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace {

class Watchdog : public testing::Test, public MeasurementControl {
protected:
    void SetUp() override { ASSERT_TRUE(library.Load(path)); }
    TimeValue PublishedClock() override { return published; }

    template <class T>
    T& Variable(const char* name)
    {
        return *static_cast<T*>(library.FindEntry(name));
    }
    std::string Calls() { return reinterpret_cast<const char* (*)()>(library.FindEntry("Calls"))(); }

    void Tick(double seconds, bool measuring = true)
    {
        clock.Advance(seconds);
        if (measuring)
            published = GetLocalTimeSeconds();
        SuperviseWatchdog();
    }

    const QString path = StandInFolder() + "/libwatchdog.so";
    platform::Library library;
    TestClock clock;
    TimeValue published = 0;
    Connection<MeasurementControl> connection{*this};
};

} // namespace

TEST_F(Watchdog, IsFedOnceASecondWhileTheMeasurementThreadLives)
{
    Variable<std::uint32_t>("quancomType") = 51;
    ASSERT_TRUE(WatchdogStart({path, path}));
    Tick(0);
    Tick(0.5);
    EXPECT_EQ(Calls(), "disable enable feed ");
    Tick(61, false);
    Tick(-3600);
    EXPECT_EQ(Calls(), "disable enable feed feed ") << "not while stalled, but after the clock is set back";
    AbandonWatchdog();
    Tick(2);
    WatchdogStop();
    EXPECT_EQ(Calls(), "disable enable feed feed disable close ");
}

TEST_F(Watchdog, FallsBackToTheSecondMakeAndOnlyToAUsableBoard)
{
    EXPECT_FALSE(WatchdogStart({"libabsent.so", "libabsent.so"}));
    EXPECT_FALSE(WatchdogStart({path, path}));
    Variable<std::uint8_t>("addidataKind") = 4;
    ASSERT_TRUE(WatchdogStart({path, path}));
    Tick(0);
    WatchdogStop();
    EXPECT_EQ(Calls(), "10 11 10 302:3 304 321 318 306 310 308 319 11 ");
}
