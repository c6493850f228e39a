#pragma once

#include "support/child_process.h"
#include "support/peers.h"
#include "support/test_folder.h"

#include <QCoreApplication>

#include <csignal>
#include <gtest/gtest.h>
#include <optional>

/// An OPC UA server on a free loopback port, made of software that shares no code with the program.
class OpcUaServer {
public:
    /// See opcua_server.js.
    explicit OpcUaServer(QString options = "{}") : m_port(FreePort()), m_options(std::move(options)) { Start(); }

    void Start()
    {
        m_process.emplace("node", QStringList{QCoreApplication::applicationDirPath() + "/opcua_server.js",
                                              TestFolder() + "/opcua", QString::number(m_port), m_options});
        // On a busy machine the library takes its time.
        constexpr int MostSilences = 5;
        QByteArray line;
        for (int silences = 0; line != "ready" && silences < MostSilences; silences += line.isEmpty())
            line = m_process->ReadLine();
        // scripts/test installs its library.
        ASSERT_EQ(line, "ready");
    }
    void Stop() { m_process.reset(); }
    void Restart(const QString& options)
    {
        Stop();
        m_options = options;
        Start();
    }
    /// From now on it takes what it is sent, and does nothing with it.
    void Freeze() { kill(static_cast<pid_t>(m_process->Process().processId()), SIGSTOP); }

    int Port() const { return m_port; }
    QString Url() const { return QString("opc.tcp://127.0.0.1:%1").arg(m_port); }

    void Set(const QByteArray& node, double number)
    {
        m_process->Process().write("set " + node + ' ' + QByteArray::number(number) + '\n');
        EXPECT_TRUE(NextWritten().startsWith(node));
    }
    void AddNamespace(const QByteArray& uri)
    {
        m_process->Process().write("add " + uri + '\n');
        EXPECT_EQ(NextWritten(), uri);
    }
    /// "NODE TYPE JSON" of the next value that was changed.
    QByteArray NextWritten()
    {
        QByteArray line;
        do
            line = m_process->ReadLine();
        while (!line.isEmpty() && !line.startsWith("wrote "));
        return line.mid(6);
    }

private:
    const int m_port;
    QString m_options;
    std::optional<ChildProcess> m_process;
};
