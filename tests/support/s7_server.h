#pragma once

#include "drivers/s7/client/s7_client.h"
#include "platform/io/fixed_ports.h"
#include "support/child_process.h"
#include "support/peers.h"

#include <QCoreApplication>

#include <gtest/gtest.h>
#include <optional>
#include <unistd.h>

/// An S7 PLC on loopback, made of software that shares no code with the program. Clients reach it at their usual port.
class S7PlcServer {
public:
    S7PlcServer() : m_port(FreePort()), m_moved(std::in_place, s7::Client::Port, m_port) { Start(); }
    /// For a program in a process of its own: at the usual port, and so with an address that no other test has.
    enum AtUsualPort {
        UsualPort
    };
    explicit S7PlcServer(AtUsualPort)
        : m_port(s7::Client::Port),
          m_address(QString("127.%1.%2.1").arg(getpid() / 250 % 250 + 1).arg(getpid() % 250 + 1))
    {
        StartAtUsualPort();
    }

    void Start()
    {
        m_process.emplace("node", QStringList{QCoreApplication::applicationDirPath() + "/s7_server.js",
                                              QString::number(m_port), QString::number(FreePort()), m_address});
        // scripts/test installs its library.
        ASSERT_EQ(m_process->ReadLine(), "ready");
    }
    void Stop() { m_process.reset(); }
    const QString& Address() const { return m_address; }

    /// The areas are I, O, M and D, the data block 1.
    void Set(char area, int address, const QByteArray& hex)
    {
        Ask(QByteArray("set ") + area + ' ' + QByteArray::number(address) + ' ' + hex);
    }
    QByteArray Get(char area, int address, int length)
    {
        return Ask(QByteArray("get ") + area + ' ' + QByteArray::number(address) + ' ' + QByteArray::number(length));
    }
    /// Since the last call.
    int RequestCount() { return Ask("requests").toInt(); }
    /// How often the clock was set, as far as the other calls have come by it.
    int ClockCount() const { return m_clockCount; }

private:
    QByteArray Ask(const QByteArray& command)
    {
        if (!m_process) // the test is skipped
            return {};
        m_process->Process().write(command + '\n');
        QByteArray line = m_process->ReadLine();
        for (; !line.isEmpty() && !line.startsWith("= "); line = m_process->ReadLine())
            m_clockCount += line == "clock";
        return line.mid(2);
    }

    /// Skips the test while its fixture is made.
    void StartAtUsualPort()
    {
        if (geteuid() != 0)
            GTEST_SKIP() << "only root can give the PLC its port";
        Start();
    }

    const int m_port;
    const QString m_address = "127.0.0.1";
    std::optional<platform::MovedPort> m_moved;
    std::optional<ChildProcess> m_process;
    int m_clockCount = 0;
};
