#pragma once

#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/scripting/script_languages.h"
#include "features/web/web_server.h"
#include "support/batch_rig.h"
#include "support/peers.h"
#include "support/test_users.h"

#include <QCoreApplication>
#include <QRegularExpression>

#include <future>

/// A client of a server on this computer.
class RawClient {
public:
    explicit RawClient(int port)
    {
        socket.Create();
        socket.BeginConnect("127.0.0.1", port);
        socket.WaitConnected(Peer::Patience);
    }

    void Send(const QByteArray& bytes) { socket.Write(bytes, Peer::Patience); }

    /// Until the server closes, or the text has come.
    QByteArray Read(const QByteArray& until = {})
    {
        QByteArray received;
        std::array<std::uint8_t, 4096> buffer;
        while (until.isEmpty() || !received.contains(until)) {
            const std::size_t count = socket.Read(buffer, Peer::Patience).value_or(0);
            if (count == 0)
                break;
            received.append(QByteArrayView(buffer.data(), static_cast<qsizetype>(count)));
        }
        return received;
    }

    platform::TcpSocket socket;
};

struct WebReply {
    QString head;
    QByteArray body;

    int Status() const { return head.section(' ', 1, 1).toInt(); }
};

/// The web server beside the measuring project "Plant", whose three channels read 1.5, 20 and 300. It is one browser,
/// which keeps its cookie. The test's thread plays the GUI thread while it waits for an answer.
class WebRig : public BatchRig {
protected:
    explicit WebRig(PageImagePainter painter = [](auto&&...) { return QByteArray("PICTURE"); }) : server(painter)
    {
        WebServer::PublishToScripts();
        ChangeStartupSettings([](StartupSettings& settings) { settings.publicListenAddress = "127.0.0.1"; });
        ChangeSettings([](BaseConfigInfo& settings) {
            settings.web = {.active = true, .port = 0, .rootFolder = TestPath("www")};
        });
        ProgramFolders folders = GetProgramFolders();
        folders.scripts = TestPath("scripts");
        folders.batches = folder;
        SetProgramFolders(folders);
        for (Channel& channel : project->channels) {
            channel.settings.automaticDecimals = false;
            channel.settings.decimals = 1;
        }
        device.SetValues({1.5f, 20, 300});
        device.OfferIo(0, 2, 0);
        server.StartWebServer();
    }

    void Measure(double seconds = 3)
    {
        if (!project->IsMeasuring())
            EXPECT_EQ(engine.Start(*project), StartResult::Started);
        engine.Run(seconds);
    }

    static void Put(const QString& name, const QByteArray& content) { WriteTestFile(TestPath("www/" + name), content); }

    WebReply Ask(const QByteArray& method, const QByteArray& target, const QByteArray& body = {})
    {
        auto exchange = std::async(std::launch::async, [&] {
            RawClient client(server.Listener().Port());
            client.Send(method + " /" + target + " HTTP/1.1\r\nCookie: other=1; ZELK_SESSION_ID=\"" +
                        session.toLatin1() + "\"\r\n" + headers + "Content-Length: " + QByteArray::number(body.size()) +
                        "\r\n\r\n" + body);
            return client.Read();
        });
        while (exchange.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) {
            QCoreApplication::processEvents();
            runner.RunNextQueuedScript();
        }
        const QByteArray whole = exchange.get();
        const qsizetype end = whole.indexOf("\r\n\r\n");
        const WebReply reply{whole.left(end + 2), whole.mid(end + 4)};
        if (const auto cookie = QRegularExpression("ZELK_SESSION_ID=\"(.*?)\"").match(reply.head); cookie.hasMatch())
            session = cookie.captured(1);
        return reply;
    }

    WebReply Get(const QByteArray& target) { return Ask("GET", target); }
    QByteArray Post(const QByteArray& target, const QByteArray& body) { return Ask("POST", target, body).body; }

    QByteArray Served(const QByteArray& page, const QString& name = "a.htm")
    {
        Put(name, page);
        return Get(name.toUtf8()).body;
    }

    /// "Ann" and "Bob" may use the web server, "Eve" may not. Their ID is "7", their password "Secret1".
    void RequireLogin()
    {
        WriteTestUsers({MakeTestUser("Ann", "7", "Secret1", {Right::WebServer}),
                        MakeTestUser("Bob", "7", "Secret1", {Right::WebServer}), MakeTestUser("Eve", "7", "Secret1")});
        ChangeSettings([](BaseConfigInfo& settings) { settings.web.showLogin = true; });
        Put("zelk_login.htm", "<body>LOGIN $CV(1;) $CT(1;)</body>");
    }

    bool LogIn(const QByteArray& name, const QByteArray& password = "Secret1", const QByteArray& userId = "7")
    {
        const auto scramble = [](const QByteArray& text) {
            QByteArray digits = "100200";
            for (int index = 0; index < text.size(); ++index)
                digits += QByteArray::number(text[index] + (index % 2 ? 100 + index : 200 - index));
            return digits;
        };
        Get("zelk_login.htm");
        return Post("zelk_login.asp", "login=" + scramble(name) + "&USERID=" + scramble(userId) +
                                          "&Password=" + scramble(password)) == "index.asp";
    }

    ScriptLanguages languages;
    Connection<ScriptEngine> engineConnection{languages};
    ScriptRunner runner;
    Connection<ScriptHost> hostConnection{runner};
    ScriptedDevice& device = engine.devices.AddScripted(3);
    const std::shared_ptr<CProject> project = engine.MakeProject(device.Index());
    WebServer server;
    QString session;
    QByteArray headers; ///< further lines of each request
};
