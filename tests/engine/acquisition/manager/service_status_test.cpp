#include "engine/acquisition/manager/service_status.h"

#include "engine/settings/program/settings.h"
#include "platform/io/tcp_socket.h"
#include "platform/shared_text_block.h"
#include "support/child_process.h"
#include "support/test_engine.h"

#include <gtest/gtest.h>

namespace {

constexpr char ForeignListener[] = "import socket; s = socket.create_server(('127.0.0.1', 0)); "
                                   "print(s.getsockname()[1], flush=True); input()";

void SetUsualPort(int port)
{
    ChangeSettings([port](BaseConfigInfo& settings) { settings.remote.port = port; });
}

TEST(ServicePort, OfAServiceThatPublishesNoneIsTheUsualOneIfThatIsItsOwn)
{
    UseTestFolderForProgram();
    platform::TcpListener listener;
    ASSERT_TRUE(listener.Listen("127.0.0.1", 0));
    SetUsualPort(listener.Port());
    EXPECT_EQ(ReadServicePort(), 0) << "a service of another folder";

    platform::SharedTextBlock service;
    ASSERT_TRUE(service.Create(NameForWorkFolder("ZELKServiceConnection9")));
    EXPECT_EQ(ReadServicePort(), listener.Port());
    ChildProcess other(ChildProcess::Python, {"-c", ForeignListener});
    SetUsualPort(other.ReadLine().toInt());
    EXPECT_EQ(ReadServicePort(), 0) << "another program has the port";

    platform::SharedTextBlock port;
    ASSERT_TRUE(port.Create(NameForWorkFolder("ZELKServicePort9")));
    port.Write("4711");
    EXPECT_EQ(ReadServicePort(), 4711);
}

} // namespace
