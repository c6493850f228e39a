#include "engine/devices/ports/xnet.h"

#include "common/system/thread_rules.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/network.h"
#include "platform/io/fixed_ports.h"
#include "platform/io/hosts.h"
#include "platform/io/tcp_socket.h"
#include "platform/io/udp_socket.h"
#include "support/peers.h"
#include "support/test_clock.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <netdb.h>

#include <mutex>

namespace {

/// Held while the name server is silent.
std::mutex nameServer;

constexpr char NamedHost[] = "recorder.test";

} // namespace

/// Stands before the system's own.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* wanted, addrinfo** found)
{
    static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (qstrcmp(name, NamedHost) != 0)
        return system(name, service, wanted, found);
    const std::scoped_lock lock(nameServer);
    return system("localhost", service, wanted, found);
}

namespace {

QByteArray Shout(const QByteArray& request)
{
    return request.toUpper();
}

class NetworkPort : public testing::TestWithParam<bool> {
protected:
    void SetUp() override
    {
        instrument = GetParam() ? std::make_unique<TcpPeer>(MakeTestCertificate()) : std::make_unique<TcpPeer>();
        instrument->Serve(Shout);
        link.SetTimeout(10);
    }
    ConnectResult Connect(OpenFlags flags = {})
    {
        flags.Assign(OpenFlag::Tls, GetParam());
        return link.Connect("localhost", instrument->Port(), flags);
    }

    std::unique_ptr<TcpPeer> instrument;
    XNet link;
};

TEST_P(NetworkPort, MixesLinesAndBytesWithoutLosingAny)
{
    ASSERT_EQ(Connect(), ConnectResult::Connected);
    EXPECT_EQ(Connect(), ConnectResult::Failed);
    EXPECT_EQ(link.Host(), "127.0.0.1");

    ASSERT_TRUE(link.Write("one;two;toolong;last\n"));
    link.SetTerminator(';');
    EXPECT_EQ(link.ReadLine(80), "ONE;");
    std::array<std::uint8_t, 4> bytes{};
    EXPECT_EQ(link.ReadExact(bytes), 4u);
    EXPECT_EQ(QByteArrayView(bytes).toByteArray(), "TWO;");
    EXPECT_EQ(link.ReadLine(4), "TOO");
    EXPECT_EQ(link.ReadLine(80), "LONG;");
    EXPECT_EQ(link.Peek(), 5u);
    link.SetReceiveBuffer(bytes);
    EXPECT_EQ(link.PollReceive(), 4u);
    EXPECT_EQ(QByteArrayView(bytes).toByteArray(), "LAST");

    link.SetTimeout(0.05f);
    EXPECT_EQ(link.ReadExact(bytes), 1u);
    EXPECT_EQ(link.ReadExact(bytes), 0u);
    EXPECT_TRUE(link.IsConnected());

    link.SetTimeout(10);
    link.SetTerminator('\n');
    const QByteArray large = QByteArray(300000, 'X') + '\n';
    ASSERT_TRUE(link.Write(large));
    EXPECT_TRUE(link.ReadLine(400000) == large);
}

TEST_P(NetworkPort, NoticesAPeerThatVanishesAndFindsItAgain)
{
    ASSERT_EQ(Connect(), ConnectResult::Connected);
    instrument->Vanish();
    EXPECT_TRUE(Eventually([&] { return !link.Write("anyone?\n"); }));
    EXPECT_FALSE(link.ReadLine(80));
    EXPECT_FALSE(link.IsConnected());
    EXPECT_EQ(Connect(), ConnectResult::Failed);
    EXPECT_EQ(LastDeviceError(), "TCP/IP Connect error!: 111");

    instrument->Return();
    instrument->Serve(Shout);
    ASSERT_EQ(Connect(OpenFlag::NonBlocking), ConnectResult::Connected);
    EXPECT_EQ(link.Peek(), 0u);
    link.Write("back\n");
    EXPECT_EQ(link.ReadLine(80), "BACK\n");

    instrument->Vanish();
    EXPECT_FALSE(link.ReadLine(80));
    EXPECT_FALSE(link.IsConnected());
}

INSTANTIATE_TEST_SUITE_P(, NetworkPort, testing::Bool(), [](const auto& info) { return info.param ? "Tls" : "Plain"; });

TEST(NetworkLink, KeepsALineCutShortAndNeverWaitsForEver)
{
    TcpPeer silent;
    XNet link;
    link.SetTimeout(0.05f);
    EXPECT_EQ(link.Connect(TcpPeer::Address, silent.Port(), OpenFlag::Tls), ConnectResult::Failed);
    ASSERT_TRUE(silent.Accept());

    ASSERT_EQ(link.Connect(TcpPeer::Address, silent.Port(), {}), ConnectResult::Connected);
    silent.Write("abc");
    ASSERT_TRUE(Eventually([&] { return link.Peek() == 3; }));
    EXPECT_EQ(link.ReadLine(80), "abc");
    EXPECT_FALSE(link.ReadLine(80));
    EXPECT_FALSE(link.Write(QByteArray(32 << 20, 'x')));

    for (const char* host : {"", "0.0.0.0", "999.1.1.1"})
        EXPECT_EQ(XNet().Connect(host, silent.Port(), {}), ConnectResult::Failed) << host;
}

TEST(NetworkLink, ConnectsWithoutWaitingForABusyPeer)
{
    // A listener whose queue is full leaves further connects unanswered.
    TcpPeer busy;
    busy.Return(0);
    XNet first;
    ASSERT_EQ(first.Connect(TcpPeer::Address, busy.Port(), {}), ConnectResult::Connected);

    XNet link;
    const auto connect = [&] {
        return link.Connect(TcpPeer::Address, busy.Port(), {OpenFlag::NonBlocking, OpenFlag::NoWait});
    };
    EXPECT_EQ(connect(), ConnectResult::InProgress);
    EXPECT_EQ(connect(), ConnectResult::Failed);
    EXPECT_TRUE(link.IsConnecting());
    busy.Accept();
    EXPECT_TRUE(Eventually([&] { return connect() == ConnectResult::Connected; }));
}

TEST(NetworkLink, BeginsAConnectAnewThatHangs)
{
    TestClock clock;
    TcpPeer busy;
    busy.Return(0);
    XNet first;
    ASSERT_EQ(first.Connect(TcpPeer::Address, busy.Port(), {}), ConnectResult::Connected);
    XNet link;
    const OpenFlags flags{OpenFlag::NonBlocking, OpenFlag::NoWait};
    EXPECT_EQ(link.Connect(TcpPeer::Address, busy.Port(), flags), ConnectResult::InProgress);
    EXPECT_TRUE(link.IsStillConnecting());
    clock.Advance(5);
    EXPECT_FALSE(link.IsStillConnecting());
    EXPECT_EQ(link.Connect(TcpPeer::Address, busy.Port(), flags), ConnectResult::InProgress);
}

TEST(NetworkLink, TheMeasurementThreadDoesNotWaitForANameServer)
{
    const MeasurementThreadMark mark;
    const TcpPeer recorder;
    XNet link;
    const auto connect = [&] {
        return link.Connect(NamedHost, recorder.Port(), {OpenFlag::NonBlocking, OpenFlag::NoWait});
    };
    std::unique_lock silence(nameServer);
    EXPECT_EQ(connect(), ConnectResult::InProgress);
    EXPECT_EQ(connect(), ConnectResult::Failed);
    EXPECT_TRUE(link.IsStillConnecting());
    silence.unlock();
    EXPECT_TRUE(Eventually([&] { return connect() == ConnectResult::Connected; }));
}

TEST(NetworkLink, DiscardsWithoutWaitingOnABlockingConnection)
{
    TcpPeer peer;
    XNet link;
    link.SetTimeout(1000);
    ASSERT_EQ(link.Connect(TcpPeer::Address, peer.Port(), {}), ConnectResult::Connected);
    EXPECT_EQ(link.DiscardInput(), 0u);
    peer.Write(QByteArray(9000, 'x'));
    std::size_t discarded = 0;
    EXPECT_TRUE(Eventually([&] { return (discarded += link.DiscardInput()) == 9000; }));
}

TEST(NetworkLink, WithoutIcmpAHostThatDropsTheEchoPortIsFoundAtItsOwn)
{
    TcpPeer dropping;
    dropping.Return(0);
    XNet first;
    ASSERT_EQ(first.Connect(TcpPeer::Address, dropping.Port(), {}), ConnectResult::Connected);
    const platform::MovedPort echo(7, dropping.Port());
    const TcpPeer service;
    EXPECT_FALSE(platform::AnswersConnect(TcpPeer::Address, std::chrono::milliseconds(50), 0));
    EXPECT_TRUE(platform::AnswersConnect(TcpPeer::Address, std::chrono::milliseconds(500), service.Port()));
}

TEST(NetworkLink, StartsFromTheAddressThatItIsBoundTo)
{
    platform::TcpListener listener;
    ASSERT_TRUE(listener.Listen(TcpPeer::Address, 0));
    platform::TcpSocket socket;
    ASSERT_TRUE(socket.Create() && socket.Bind("127.0.0.5"));
    socket.BeginConnect(TcpPeer::Address, listener.Port());
    EXPECT_EQ(listener.Accept(Peer::Patience).value().PeerAddress(), "127.0.0.5");
}

TEST(NetworkLink, AServerThatClosesLingeringDeliversAllOverTls)
{
    const TestCertificate certificate = MakeTestCertificate();
    platform::TcpListener listener;
    ASSERT_TRUE(listener.Listen(TcpPeer::Address, 0));
    EXPECT_FALSE(platform::TcpListener().Listen(TcpPeer::Address, listener.Port()));
    const std::jthread server([&] {
        auto client = listener.Accept(Peer::Patience);
        const auto identity = platform::LoadTlsIdentity(certificate.certificateFile, certificate.keyFile);
        ASSERT_TRUE(client && client->AcceptTls(*std::get<0>(identity), Peer::Patience));
        EXPECT_EQ(client->PeerAddress(), "127.0.0.1");
        client->Write("answer\n", Peer::Patience);
        LingeringClose(*client);
    });
    XNet link;
    link.SetTimeout(10);
    ASSERT_EQ(link.Connect(TcpPeer::Address, listener.Port(), OpenFlag::Tls), ConnectResult::Connected);
    link.Write("a request that is never read\n");
    EXPECT_EQ(link.ReadLine(80), "answer\n");
    EXPECT_FALSE(link.ReadLine(80));
    link.Close();
}

TEST(Network, AsksByDatagram)
{
    platform::UdpSocket instrument;
    ASSERT_TRUE(instrument.Bind(TcpPeer::Address, 0));
    const std::jthread server([&] {
        for (int count = 0; count < 3; ++count) {
            if (const auto request = instrument.Receive(Peer::Patience))
                instrument.Send(request->address, request->port, request->data.toUpper().left(6));
        }
    });
    EXPECT_EQ(UdpRequest(TcpPeer::Address, instrument.Port(), "serial", 3), "SER");
    QByteArray data = "same";
    EXPECT_TRUE(UdpExchange(TcpPeer::Address, instrument.Port(), data));
    EXPECT_EQ(data, "SAME");
    data = "too long";
    EXPECT_FALSE(UdpExchange(TcpPeer::Address, instrument.Port(), data));
    EXPECT_FALSE(UdpRequest(TcpPeer::Address, instrument.Port(), "unanswered", 10));
}

TEST(Network, AnAddressWithLeadingZerosIsTheOneThatAnInstrumentShows)
{
    platform::TcpListener instrument;
    ASSERT_TRUE(instrument.Listen("127.0.0.10", 0));
    XNet link;
    EXPECT_EQ(link.Connect("127.000.000.010", instrument.Port(), {}), ConnectResult::Connected);
    EXPECT_EQ(platform::HostAddresses("127.000.000.010"), QStringList("127.0.0.10"));
    EXPECT_EQ(platform::HostAddresses(" 127.0.0.10 "), QStringList("127.0.0.10")) << "pasted with blanks";
}

TEST(Network, ResolvesAndPings)
{
    EXPECT_EQ(ResolveHostAddress("10.1.999"), "10.1.999");
    EXPECT_EQ(ResolveHostAddress("localhost"), "127.0.0.1");
    EXPECT_FALSE(Ping("", 1));
    EXPECT_TRUE(Ping("localhost", 10));
    EXPECT_TRUE(WasPingMade());
    ThePortSwitches().noPing = true;
    EXPECT_TRUE(Ping("", 1));
    ThePortSwitches().noPing = false;
}

} // namespace
