#include "drivers/kit/vxi11_client.h"

#include "support/child_process.h"
#include "support/vxi11_server.h"

#include <gmock/gmock.h>

using Progress = Vxi11Client::Progress;

namespace {

QByteArray Shout(const QByteArray& message)
{
    return message.toUpper();
}

TEST(Vxi11, TheSimulatorSatisfiesAnotherClient)
{
    Vxi11Server server(Shout);
    ChildProcess client(ChildProcess::Python, {"-c", R"(
import sys, pyvisa, pyvisa_py.protocols.rpc as rpc
rpc.PMAP_PORT = int(sys.argv[1])
instrument = pyvisa.ResourceManager("@py").open_resource("TCPIP::127.0.0.1::INSTR", timeout=30000)
print(instrument.query("*idn?").strip(), flush=True))",
                                               QString::number(server.MapperPort())});
    EXPECT_EQ(client.ReadLine(), "*IDN?");
}

TEST(Vxi11, MovesLongMessagesAndNeverTakesAnAbandonedReply)
{
    Vxi11Server server(Shout);
    Vxi11Client client;
    client.SetTimeout(30);
    EXPECT_FALSE(client.Open("127.0.0.1", "gpib9"));
    ASSERT_TRUE(client.Open("127.0.0.1"));
    ASSERT_TRUE(client.Write(QByteArray(5001, 'a')));
    EXPECT_EQ(client.Read(1000), QByteArray(1000, 'A'));
    EXPECT_EQ(client.Read(9000), QByteArray(4001, 'A'));
    EXPECT_FALSE(client.Read(10));
    EXPECT_TRUE(client.IsOpen()) << "the instrument only had nothing to say";

    client.Write("old");
    client.BeginRead(10);
    client.Advance();
    client.Abandon();
    client.Write("new");
    EXPECT_EQ(client.Read(10), "NEW");
    client.Close();
    EXPECT_TRUE(Eventually([&] { return server.OpenLinks() == 0; }));

    client.BeginOpen("127.0.0.1");
    // As a poll does before each step.
    const auto isOpened = [&] { return client.Abandon(), client.Advance() == Progress::Done; };
    EXPECT_TRUE(Eventually(isOpened));
    ASSERT_TRUE(client.IsOpen());
    server.Vanish();
    EXPECT_FALSE(client.Write("x"));
    EXPECT_FALSE(client.IsOpen());
}

TEST(Vxi11, NeverWaitsForSilenceOrGarbage)
{
    for (const QByteArray& reply : {QByteArray(), QByteArray(64, '\xFF'), QByteArray::fromHex("800000040000000100")}) {
        TcpPeer mapper;
        mapper.Serve([reply](const QByteArray&) { return reply; }, "");
        const platform::MovedPort moved(Vxi11Client::PortMapperPort, mapper.Port());
        Vxi11Client client;
        client.SetTimeout(0);
        client.BeginOpen("127.0.0.1");
        if (reply.isEmpty())
            EXPECT_EQ(client.Advance(), Progress::Running);
        EXPECT_TRUE(Eventually([&] { return client.Advance() == Progress::Failed; }));
    }
}

} // namespace
