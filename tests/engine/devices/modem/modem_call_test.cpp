#include "engine/devices/modem/modem_call.h"

#include "engine/devices/ports/xcom.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

namespace {

class Modem : public testing::Test {
protected:
    void SetUp() override { platform::SetModemComNumbers({2}); }

    std::unique_ptr<ModemCall> Call(const QByteArray& dialResult, const QString& number = "+49 (30) 12-34")
    {
        modem.Serve(
            [dialResult](const QByteArray& command) -> QByteArray {
                return command + "\r\n" + (command.startsWith("ATD") ? dialResult : "OK\r\n");
            },
            "\r");
        return TapiMakeCall(0, number, [this](CallState reported) { state = reported; });
    }

    TestClock clock;
    PtyPeer modem{2};
    std::atomic<CallState> state = CallState::DialTone;
};

TEST_F(Modem, ListsTheModemsThatArePresent)
{
    ScriptedPrompts user;
    platform::SetSerialDevicePath(1, TestPath("unplugged"));
    platform::SetModemComNumbers({1, 2});
    const auto lines = TapiInitialize(true);
    ASSERT_TRUE(lines && lines->size() == 1);
    EXPECT_EQ(lines->front().name, "Modem (COM2)");
    EXPECT_EQ(lines->front().deviceId, 1);

    platform::SetModemComNumbers({});
    EXPECT_FALSE(TapiInitialize(false));
    platform::SetModemComNumbers({101});
    EXPECT_FALSE(TapiInitialize(true));
    EXPECT_THAT(user.shown, testing::ElementsAre("Cannot initialize TAPI!"));
}

TEST_F(Modem, DialsHandsOverTheLineAndHangsUp)
{
    auto call = Call("CONNECT 9600\r\nID=\n");
    ASSERT_TRUE(call && Eventually([&] { return state == CallState::Connected; }));
    XCom port;
    port.SetTimeout(10);
    ASSERT_TRUE(port.Open(OpenFlag::KeepLineSettings, TapiGetCommHandle(*call)));
    EXPECT_EQ(port.ReadLine(80), "ID=\n");

    TapiHangUp(true, std::move(call));
    EXPECT_EQ(modem.Received(), "ATE0V1Q0\rATD0049301234\r+++ATH0\r");
    EXPECT_FALSE(port.Write("late"));
    EXPECT_TRUE(XCom(2).Open({}));
}

TEST_F(Modem, ReportsWhyACallFailed)
{
    EXPECT_FALSE(Call({}, "123;H0&F"));
    for (const auto& [result, expected] : {std::pair{"BUSY\r\n", CallState::Busy},
                                           {"NO CARRIER\r\n", CallState::Disconnected},
                                           {"NO DIALTONE\r\n", CallState::Failed}}) {
        auto call = Call(result);
        ASSERT_TRUE(call && Eventually([&] { return state == expected; })) << result;
        EXPECT_FALSE(TapiGetCommHandle(*call));
        TapiHangUp(false, std::move(call));
    }
    EXPECT_EQ(modem.Received(), QByteArray("ATE0V1Q0\rATD0049301234\r").repeated(3));
}

} // namespace
