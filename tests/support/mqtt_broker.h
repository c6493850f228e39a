#pragma once

#include "support/child_process.h"
#include "support/peers.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>
#include <optional>

/// Mosquitto on free loopback ports: a plain one and, with a certificate, one for TLS.
class MqttBroker {
public:
    static inline const QString User = "plant";
    static inline const QString Password = "gr\u00fcn 7";

    struct Options {
        bool needsLogin = false;
        std::optional<TestCertificate> certificate = {};
    };

    MqttBroker() : MqttBroker(Options()) {}

    explicit MqttBroker(const Options& options)
    {
        // Started by root it would otherwise become a user who cannot read the test's folder.
        QString config = QString("user root\nlog_dest none\nlistener %1 127.0.0.1\n").arg(m_port);
        if (options.certificate)
            config += QString("listener %1 127.0.0.1\ncertfile %2\nkeyfile %3\n")
                          .arg(QString::number(m_tlsPort), options.certificate->certificateFile,
                               options.certificate->keyFile);
        config += options.needsLogin ? "password_file " + MakePasswordFile() : "allow_anonymous true";
        WriteTestFile(m_configFile, config.toUtf8() + '\n');
    }

    /// Without the retained messages of an earlier run.
    void Start()
    {
        m_process.emplace("/usr/sbin/mosquitto", QStringList{"-c", m_configFile});
        ASSERT_TRUE(Eventually([this] { return TryPublish("ready", "1", false); }));
    }

    void Stop() { m_process.reset(); }

    int Port() const { return m_port; }
    QString Url() const { return QString("tcp://127.0.0.1:%1").arg(m_port); }
    QString TlsUrl() const { return QString("ssl://127.0.0.1:%1").arg(m_tlsPort); }

    /// Returns when the broker has the message. An empty one is allowed.
    void Publish(const QString& topic, const QByteArray& payload, bool retain = false)
    {
        EXPECT_TRUE(TryPublish(topic, payload, retain));
    }

private:
    static QString MakePasswordFile()
    {
        const QString file = TestPath("passwords");
        EXPECT_EQ(QProcess::execute("mosquitto_passwd", {"-c", "-b", file, User, Password}), 0);
        return file;
    }

    bool TryPublish(const QString& topic, const QByteArray& payload, bool retain) const
    {
        QStringList arguments = {"--quiet", "-h", "127.0.0.1", "-p", QString::number(m_port), "-q", "1", "-t", topic};
        arguments << "-u" << User << "-P" << Password << (payload.isEmpty() ? "-n" : "-s");
        if (retain)
            arguments << "-r";
        QProcess client;
        client.start("mosquitto_pub", arguments);
        client.write(payload);
        client.closeWriteChannel();
        return client.waitForFinished() && client.exitCode() == 0;
    }

    const QString m_configFile = TestPath("mosquitto.conf");
    const int m_port = FreePort();
    const int m_tlsPort = FreePort();
    std::optional<ChildProcess> m_process;
};
