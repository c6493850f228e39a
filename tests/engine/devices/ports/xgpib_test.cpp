#include "engine/devices/ports/xgpib.h"

#include "common/painted_waits.h"
#include "platform/library.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>
#include <thread>

using testing::ElementsAre;
using testing::StartsWith;

namespace {

class GpibPort : public testing::Test {
protected:
    void SetUp() override
    {
        const QString path = STANDIN_DIR + "/libgpib.so";
        qputenv("ZELK_GPIB_LIBRARY", path.toUtf8());
        ASSERT_TRUE(standIn.Load(path) && standIn.Resolve("StandInTakeCalls", takeCalls) &&
                    standIn.Resolve("StandInHoldReads", holdReads));
        takeCalls();
    }
    void TearDown() override { ShutdownPorts(); }

    TestClock clock;
    ScriptedPrompts user;
    platform::Library standIn;
    const char* (*takeCalls)() = nullptr;
    void (*holdReads)(bool) = nullptr;
    XGpib port;
};

TEST_F(GpibPort, SaysEveryTimeThatTheLibraryIsAbsent)
{
    qputenv("ZELK_GPIB_LIBRARY", "libnot-installed.so");
    EXPECT_FALSE(port.Open(0, 5, {}));
    EXPECT_FALSE(port.Open(0, 6, {}));
    ASSERT_EQ(user.shown.size(), 2);
    EXPECT_THAT(user.shown[1].toStdString(), StartsWith("Cannot load GPIB-32.DLL."));
    EXPECT_TRUE(user.shown[1].contains("libnot-installed.so"));
    EXPECT_FALSE(port.Write("*IDN?"));
    EXPECT_FALSE(port.ReadLine(80));
}

TEST_F(GpibPort, RefusesALibraryWithoutTheEntryPoints)
{
    qputenv("ZELK_GPIB_LIBRARY", "libm.so.6");
    EXPECT_FALSE(LoadGpibLibrary());
    EXPECT_TRUE(user.shown.isEmpty());
}

TEST_F(GpibPort, ReportsAMissingBoardOnceAndNeverToTheMeasurement)
{
    EXPECT_FALSE(port.Open(1, 5, OpenFlag::NonBlocking));
    EXPECT_TRUE(user.shown.isEmpty());
    EXPECT_FALSE(port.Open(1, 5, {}));
    EXPECT_FALSE(port.Open(1, 5, {}));
    EXPECT_THAT(user.shown, ElementsAre("No GPIB-board found!\nPlease check GPIB hardware and settings.\n"));
}

TEST_F(GpibPort, DrivesTheBusFromOpenToShutdown)
{
    ASSERT_TRUE(port.Open(0, 7, {}));
    ASSERT_TRUE(port.Open(0, 7, {}));
    EXPECT_STREQ(takeCalls(), "ibdev(7) ibeot(1) ibclr(107) ibtmo(11) ibeot(1) ibclr(107) ibtmo(11) ");
    for (const float seconds : {0.0f, 0.1f, 0.5f, 1.0f, 1001.0f})
        port.SetTimeout(seconds);
    EXPECT_STREQ(takeCalls(), "ibtmo(0) ibtmo(9) ibtmo(11) ibtmo(11) ibtmo(17) ");

    EXPECT_EQ(port.ReadStatusByte(), 7);
    port.Trigger();
    port.GoToLocal();
    port.Close();
    ShutdownPorts();
    EXPECT_STREQ(takeCalls(), "ibtrg(107) ibsre(0) ibonl(0) ibsic(0) ");
}

TEST_F(GpibPort, ReadsLinesAndBinaryData)
{
    ASSERT_TRUE(port.Open(0, 7, {}));
    ASSERT_TRUE(port.Write("one\nt\no\nrest"));
    EXPECT_EQ(port.ReadLine(80), "one\n");
    std::array<std::uint8_t, 4> bytes{};
    EXPECT_EQ(port.ReadExact(bytes), 4u);
    EXPECT_THAT(bytes, ElementsAre('t', '\n', 'o', '\n'));
    EXPECT_EQ(port.ReadLine(80), "rest");
    EXPECT_FALSE(port.ReadLine(80));
    EXPECT_EQ(port.ReadExact(bytes), 0u);
}

TEST_F(GpibPort, ReadsInTheBackgroundWithTheModeOfBeforeALineRead)
{
    ASSERT_TRUE(port.Open(0, 7, {}));
    port.SetEosMode(false);
    port.Write("line\na\nb");
    port.ReadLine(80);

    std::array<std::uint8_t, 4> bytes{};
    holdReads(true);
    EXPECT_TRUE(port.StartAsyncRead(bytes, true));
    EXPECT_EQ(port.PollReceive(), 0u);
    holdReads(false);
    EXPECT_TRUE(Eventually([&] { return port.PollReceive() == 3; }));
    EXPECT_THAT(bytes, ElementsAre('a', '\n', 'b', 0));
}

TEST_F(GpibPort, TheWindowsStayPaintedWhileAnInstrumentIsSilent)
{
    ASSERT_TRUE(port.Open(0, 7, {}));
    port.Write("late\n");
    holdReads(true);
    const std::jthread instrument([this] {
        for (int round = 0; round < 10; ++round) {
            QThread::msleep(10);
            clock.Advance(1);
        }
        holdReads(false);
    });
    const PaintedWaits waits;
    EXPECT_EQ(port.ReadLine(80), "late\n");
    EXPECT_GT(user.paintCount, 0);
}

} // namespace
