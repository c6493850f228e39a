#include "engine/devices/ports/xcom.h"

#include "engine/devices/last_device_error.h"
#include "support/peers.h"

#include <asm/termbits.h>
#include <gmock/gmock.h>
#include <sys/ioctl.h>

namespace {

class SerialPort : public testing::Test {
protected:
    void Arrive(const QByteArray& bytes)
    {
        const std::size_t before = port.BytesWaiting();
        instrument.Write(bytes);
        ASSERT_TRUE(Eventually([&] { return port.BytesWaiting() == before + bytes.size(); }));
    }
    termios2 Mode() const
    {
        termios2 mode{};
        ioctl(instrument.Descriptor(), TCGETS2, &mode);
        return mode;
    }
    void SetUp() override { port.SetTimeout(0.05f); }

    PtyPeer instrument{3};
    XCom port{3};
};

TEST_F(SerialPort, OpensOnceAndForOneHolder)
{
    ASSERT_TRUE(port.Open({}));
    EXPECT_FALSE(port.Open({}));
    EXPECT_TRUE(port.IsOpen());

    XCom rival(3);
    EXPECT_FALSE(rival.Open({}));
    EXPECT_EQ(LastDeviceError(), "Unable to open COM 3");
    port.Close();
    EXPECT_TRUE(rival.Open({}));

    EXPECT_EQ(FindComPort(100)->ComNumber(), 100);
    EXPECT_EQ(FindComPort(0), nullptr);
    EXPECT_EQ(FindComPort(101), nullptr);
}

TEST_F(SerialPort, AppliesItsLineSettingsUnlessToldToKeepThem)
{
    port.Configure({1200000, Parity::Odd, 8, StopBits::OneAndAHalf, Handshake::Software});
    ASSERT_TRUE(port.Open({}));
    EXPECT_EQ(Mode().c_ospeed, 1200000u);
    EXPECT_EQ(Mode().c_cflag & (CSTOPB | PARODD | CRTSCTS), tcflag_t{CSTOPB | PARODD});
    EXPECT_TRUE(Mode().c_iflag & IXON);
    port.Close();

    port.Configure({});
    ASSERT_TRUE(port.Open(OpenFlag::KeepLineSettings));
    EXPECT_EQ(Mode().c_ospeed, 1200000u);
}

TEST_F(SerialPort, CarriesEveryByteValueBothWays)
{
    QByteArray all;
    for (int value = 0; value < 256; ++value)
        all.append(static_cast<char>(value));
    ASSERT_TRUE(port.Open({}));
    ASSERT_TRUE(port.Write(all));
    EXPECT_EQ(instrument.Read(256), all);

    Arrive(all);
    std::array<std::uint8_t, 256> bytes{};
    EXPECT_EQ(port.ReadExact(bytes), 256u);
    EXPECT_EQ(QByteArrayView(bytes).toByteArray(), all);
}

TEST_F(SerialPort, JudgesLinesByTheWayItWasOpened)
{
    using Line = std::optional<QByteArray>;
    const struct {
        QByteArray input;
        Line blocking, nonBlocking;
    } cases[] = {
        {"12\nnext", "12\n", "12\n"}, {"\n", "\n", {}}, {"cut", {}, "cut"}, {"", {}, {}}, {"1234567", "12345", "12345"},
    };
    for (const auto& [input, blocking, nonBlocking] : cases) {
        for (const OpenFlags flags : {OpenFlags(), OpenFlags(OpenFlag::NonBlocking)}) {
            ASSERT_TRUE(port.Open(flags));
            Arrive(input);
            EXPECT_EQ(port.ReadLine(5), flags.IsEmpty() ? blocking : nonBlocking) << input.constData();
            port.Close();
        }
    }
}

TEST_F(SerialPort, TakesAPartialReadAndCollectsByPolling)
{
    ASSERT_TRUE(port.Open(OpenFlag::NonBlocking));
    std::array<std::uint8_t, 6> bytes{};
    EXPECT_EQ(port.ReadExact(bytes), 0u);
    Arrive("1234");
    EXPECT_EQ(port.ReadExact(bytes), 4u);

    port.SetReceiveBuffer(bytes);
    EXPECT_EQ(port.PollReceive(), 0u);
    Arrive("ab");
    EXPECT_EQ(port.PollReceive(), 2u);
    Arrive("cdefg");
    EXPECT_EQ(port.PollReceive(), 6u);
    EXPECT_EQ(port.PollReceive(), 6u);
    EXPECT_EQ(QByteArrayView(bytes).toByteArray(), "abcdef");
    EXPECT_EQ(port.ReadByte(), 'g');
}

TEST_F(SerialPort, GivesUpAWriteThatIsNotTaken)
{
    const QByteArray flood(1 << 20, 'x');
    ASSERT_TRUE(port.Open(OpenFlag::NonBlocking));
    EXPECT_FALSE(port.Write(flood, 0.05f));
    ThePortSwitches().unawaitedSerialWrites = true;
    EXPECT_TRUE(port.Write(flood, 0.05f));
    ThePortSwitches().unawaitedSerialWrites = false;
}

TEST_F(SerialPort, SurvivesAnAdapterThatIsPulledOutAndPutBack)
{
    port.SetTimeout(1000);
    ASSERT_TRUE(port.Open(OpenFlag::NonBlocking));
    instrument.Unplug();
    EXPECT_FALSE(port.ReadLine(80));
    EXPECT_FALSE(port.Write("?\n"));
    port.Close();
    EXPECT_FALSE(port.Open({}));

    instrument.Plug();
    instrument.Serve([](const QByteArray& request) { return request.toUpper(); });
    ASSERT_TRUE(port.Open(OpenFlag::NonBlocking));
    EXPECT_TRUE(port.Write("back\n"));
    EXPECT_EQ(port.ReadLine(80), "BACK\n");
}

} // namespace
