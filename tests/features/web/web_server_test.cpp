#include "support/web_rig.h"

#include "common/files/paths.h"
#include "common/format.h"
#include "common/time/time_zone.h"
#include "engine/hooks/admin_log.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/settings/users/passwords.h"
#include "support/logged_messages.h"

#include <gmock/gmock.h>

namespace {

class Web : public WebRig {};

} // namespace

TEST_F(Web, ServesTheWebFolderAndNothingBesideIt)
{
    Put("sub/Style.CSS", "a{}$$");
    Put("logo_Web.png", QByteArray("P\0G", 3));
    WriteTestFile(TestPath("secret.txt"), "SECRET");
    WriteTestFile(TestPath("www2/secret.txt"), "SECRET");
    QFile::link(TestPath("secret.txt"), TestPath("www/link.txt"));
    QFile::link(TestPath("www2"), TestPath("www/out"));

    const WebReply sheet = Get("SUB/style.css?v=2");
    EXPECT_EQ(sheet.body, "a{}$$");
    EXPECT_TRUE(sheet.head.contains("Content-Type: text/css\n") && sheet.head.contains(";   ") &&
                sheet.head.contains(" HttpOnly;") && sheet.head.contains("SameSite=Strict") &&
                !sheet.head.contains("Secure"));
    const WebReply picture = Get("logo_Web.png");
    EXPECT_EQ(picture.body, QByteArray("P\0G", 3));
    EXPECT_FALSE(picture.head.contains("Set-Cookie") || picture.head.contains("Content-Type"));
    Put("logo.SVG", "<svg/>");
    EXPECT_TRUE(Get("logo.svg").head.contains("Content-Type: image/svg+xml\n"));
    EXPECT_TRUE(Get("").head.contains("Location: /index.asp\r\n"));

    const QByteArray outside = TestPath("secret.txt").toUtf8();
    for (const QByteArray& path :
         QByteArrayList{"../secret.txt", "%2e%2e%5csecret.txt", "sub/../logo_Web.png", "link.txt", "out/secret.txt",
                        outside, "logo_Web.png%00.x", "sub", "logo*", "($WORKDIR)/secret.txt", "C:/secret.txt"}) {
        EXPECT_EQ(Get(path).Status(), 404) << path.constData();
        EXPECT_EQ(Ask("POST", path).Status(), 404) << path.constData();
    }
    ChangeSettings([](BaseConfigInfo& settings) { settings.web.rootFolder.clear(); });
    EXPECT_EQ(Get(outside.mid(1)).Status(), 404);
}

TEST_F(Web, AFileMayBeLargerThanTheMemory)
{
    Put("film.mp4", "");
    ASSERT_TRUE(QFile::resize(TestPath("www/film.mp4"), std::int64_t{1} << 40));
    RawClient client(server.Listener().Port());
    client.Send("GET /film.mp4 HTTP/1.1\r\n\r\n");
    EXPECT_TRUE(client.Read(QByteArray(4096, '\0')).contains("Content-Length: 1099511627776\r\n"));
}

TEST_F(Web, LiveDataAnswersEachCodeInOrder)
{
    EXPECT_EQ(Post("$ProjectData.txt", "plant\t1,0\n1"), "1\nN/A\nN/A\nN/A\n");
    Served("");
    Measure();
    device.SetValue(1, 0, ValueStatus::Overflow);
    Measure(2);
    project->math.timers[1].accumulatedSeconds = 3723;
    server.SetSessionUpdateFlags(WebUpdate::Projects);
    EXPECT_THAT(Post("x/$PROJECTDATA.TXT", "3,1-2,4\n\nPLANT\t-101,-99999,-5,0\nNone\t1\n").toStdString(),
                testing::MatchesRegex("[13]\n300.0\n1.5\nN/A\nN/A\n01:02:03\nN/A\nN/A\n00:00:0[45]\nN/A\n"));
    EXPECT_THAT(Post("$PROJECTDATA.TXT", "None\t-1,-2").toStdString(),
                testing::MatchesRegex("0\n[0-9.]{10}\n[0-9:]{8}\n"));
    EXPECT_EQ(Post("$PROJECTDATA.TXT", "1-2147483647;1-9,-2147483648-5\n1-9").count('\n'), 10001);
}

TEST_F(Web, ABrowserThatGaveUpWaitingGetsTheOrderToReloadWithItsNextPoll)
{
    Served("");
    std::optional<RawClient> hasty(server.Listener().Port());
    hasty->Send("POST /$PROJECTDATA.TXT HTTP/1.1\r\nCookie: ZELK_SESSION_ID=\"" + session.toLatin1() +
                "\"\r\nContent-Length: 0\r\n\r\n");
    ASSERT_TRUE(Eventually([this] { return server.HasOpenConnections(); }));
    hasty.reset();
    server.SetSessionUpdateFlags(WebUpdate::Projects);
    ASSERT_TRUE(Eventually([this] {
        QCoreApplication::processEvents();
        return !server.HasOpenConnections();
    }));
    EXPECT_EQ(Post("$PROJECTDATA.TXT", ""), "1\n");
    EXPECT_EQ(Post("$PROJECTDATA.TXT", ""), "0\n");
}

TEST_F(Web, TheTimeCounterRunsOnWhenSummerTimeEnds)
{
    ASSERT_TRUE(UseTimeZone("Europe/Berlin"));
    engine.clock.SetZoneOffset(7200);
    engine.clock.Set(2024, 10, 27, 2, 59, 55);
    Served("");
    Measure(10);
    engine.clock.SetZoneOffset(3600);
    engine.Run(2);
    EXPECT_THAT(Post("$PROJECTDATA.TXT", "0").toStdString(), testing::MatchesRegex("[0-3]\n00:00:1[1-3]\n"));
}

TEST_F(Web, AProjectWatchedOnAServerIsShownForAsLongAsItsScansArrive)
{
    const auto isValid = [this] { return Post("$PROJECTDATA.TXT", "2") == "0\n7.0\n"; };
    Served("");
    project->channels[1].run.current = ScanChannelInfo::WithStatus(ValueStatus::Valid, 7);
    EXPECT_FALSE(isValid());
    project->remote.runsOnServer = project->remote.surveillanceRunning = true;
    EXPECT_TRUE(isValid());
    project->remote.surveillanceRunning = false;
    EXPECT_FALSE(isValid());
}

TEST_F(Web, CommandsSwitchOutputsAndKeepVariables)
{
    Measure();
    Served("");
    const QByteArray output = FormatBytes("ADC - %d: DO", device.Record().specifier);
    EXPECT_EQ(Post("$SENDCMD.TXT", "SDO:" + output + "1&what&TDO:" + output + "2"), "OK\r\n");
    EXPECT_TRUE(device.DigitalOutput(0) && device.DigitalOutput(1));
    EXPECT_EQ(Post("$PROJECTDATA.TXT", ""), "2\n");
    EXPECT_EQ(Get("page.same?TDO:" + output.toPercentEncoding() + "2&SSV:Mode=1&SSV:bad=1=2").Status(), 204);
    EXPECT_TRUE(device.DigitalOutput(0) && !device.DigitalOutput(1));
    EXPECT_TRUE(Get("b%20c.htm?CDO:" + output.toPercentEncoding() + "1").head.contains("Location: /b%20c.htm\r\n"));
    EXPECT_FALSE(device.DigitalOutput(0));

    WebSessions& sessions = server.Parts().sessions;
    EXPECT_EQ(sessions.GetSessionVariable(session, "mode").data, "1");
    EXPECT_EQ(sessions.GetSessionVariable(session, "bad").type, VariableType::Empty);
    Get("page.same?SSV:big=" + QByteArray(60000, 'x'));
    EXPECT_EQ(sessions.GetSessionVariable(session, "big").type, VariableType::Empty);
}

TEST_F(Web, AFieldOfAFormKeepsWhatIsTypedAndGivesNoCommand)
{
    WriteTestFile(TestPath("scripts/s.zbs"), "I1 = 1");
    Served("");
    const QByteArray typed = "=Tom+%26+Jerry%3D2%2B1&SSV%3Acity=x%26SCRIPT%3As.zbs%3B%3B%3B1";
    EXPECT_EQ(Get("page.same?SSV%3AName" + typed).Status(), 204);
    WebSessions& sessions = server.Parts().sessions;
    EXPECT_EQ(sessions.GetSessionVariable(session, "name").data, "Tom & Jerry=2+1");
    EXPECT_EQ(sessions.GetSessionVariable(session, "city").data, "x&SCRIPT:s.zbs;;;1");
    EXPECT_EQ(languages.Zelk().Invoke("i1", vbs::Access::Get, {}).Whole(), 0);
    Put("a.asp", "<%= GetScriptData %>");
    EXPECT_EQ(Get("a.asp?name=Tom+%26+J%C3%B6rg&n=1").body, "a.asp?name=Tom %26 J\xF6rg&n=1");
}

TEST_F(Web, NoOtherSiteGivesACommand)
{
    WriteTestFile(TestPath("scripts/s.zbs"), "Response.Write 1");
    Put("a.htm", "page");
    const std::pair<QByteArray, bool> cases[] = {
        {"Sec-Fetch-Site: cross-site\r\n", false},
        {"Host: plant:8080\r\nOrigin: http://plant:9090\r\n", false},
        {"Host: plant:8080\r\nOrigin: null\r\n", false},
        {"Host: PLANT:8080\r\nOrigin: http://plant:8080\r\n", true},
        {"Host: behind.proxy\r\nOrigin: https://plant\r\nSec-Fetch-Site: same-origin\r\n", true},
        {"Sec-Fetch-Site: none\r\n", true},
        {"", true}};
    for (const auto& [lines, allowed] : cases) {
        headers = lines;
        EXPECT_EQ(Get("page.same?SSV:a=1").Status(), allowed ? 204 : 403) << lines.constData();
        EXPECT_EQ(Ask("POST", "a.htm?SSV:a=1").Status(), allowed ? 200 : 403) << lines.constData();
        EXPECT_EQ(Post("$SENDCMD.TXT", "SSV:a=1"), allowed ? "OK\r\n" : "") << lines.constData();
        EXPECT_EQ(Post("$INFODATA.TXT", "cmd=1&s.zbs&x"), allowed ? "1" : "") << lines.constData();
        EXPECT_EQ(Get("a.htm?v=1").body, "page") << "a plain link from there";
    }
}

TEST_F(Web, BehindAPlainProxyWhoeverHasLoggedInGivesCommands)
{
    RequireLogin();
    ASSERT_TRUE(LogIn("Ann"));
    const QByteArray proxied = "Host: behind.proxy\r\nOrigin: http://plant\r\n";
    const std::pair<QByteArray, bool> cases[] = {{proxied, true},
                                                 {proxied + "Sec-Fetch-Site: same-site\r\n", false},
                                                 {proxied + "Sec-Fetch-Site: cross-site\r\n", false},
                                                 {"Host: plant\r\nOrigin: null\r\n", false}};
    for (const auto& [lines, allowed] : cases) {
        headers = lines;
        EXPECT_EQ(Post("$SENDCMD.TXT", "SSV:a=1"), allowed ? "OK\r\n" : "") << lines.constData();
    }
}

TEST_F(Web, ALinkOfAnotherSiteLeavesTheBrowserItsSession)
{
    Put("logo.png", "LOGO");
    const auto headFor = [&](const QByteArray& cookies) {
        RawClient client(server.Listener().Port());
        client.Send("GET /logo.png HTTP/1.1\r\nCookie: " + cookies + "\r\n\r\n");
        return client.Read("LOGO");
    };
    const QByteArray first = headFor("other=1");
    EXPECT_TRUE(first.contains("ZELK_SESSION_ID=\""));
    const QByteArray mark = "ZELK_HAS_SESSION=1";
    EXPECT_TRUE(first.contains("Set-Cookie: " + mark + ";HttpOnly;Path=/;SameSite=Lax\r\n"));
    EXPECT_FALSE(headFor(mark).contains("Set-Cookie"));
    EXPECT_TRUE(headFor(mark + "; ZELK_SESSION_ID=\"gone\"").contains("ZELK_SESSION_ID=\""));

    RawClient lost(server.Listener().Port());
    lost.Send("POST /ZELK_LOGIN.ASP HTTP/1.1\r\nCookie: " + mark + "\r\n\r\n");
    EXPECT_TRUE(lost.Read("zelk_login.htm").contains("ZELK_HAS_SESSION=;Path=/;Max-Age=0\r\n"));
}

TEST_F(Web, TwoServersAtOneAddressLeaveEachOtherTheirSessions)
{
    Put("logo.png", "LOGO");
    std::map<QString, QString> cookies{{"other", "1"}};
    const auto newCookiesAt = [&](const QByteArray& host) {
        QString line;
        for (const auto& [name, value] : cookies)
            line += name + '=' + value + "; ";
        RawClient client(server.Listener().Port());
        client.Send("GET /logo.png HTTP/1.1\r\nHost: " + host + "\r\nCookie: " + line.toLatin1() + "\r\n\r\n");
        const QRegularExpression pattern("Set-Cookie: (.*?)=([^;]*)");
        QStringList names;
        for (const QRegularExpressionMatch& match : pattern.globalMatch(QString::fromLatin1(client.Read("LOGO")))) {
            cookies[match.captured(1)] = match.captured(2);
            names += match.captured(1);
        }
        return names.join(' ');
    };
    for (const bool isNew : {true, false}) {
        for (const QByteArray& host : {"plant:8081", "plant:8082", "plant"}) {
            cookies["ZELK_SESSION_ID"] = "\"of another server\"";
            EXPECT_EQ(newCookiesAt(host).contains("ZELK_SESSION_ID"), isNew) << host.constData();
        }
    }
    EXPECT_EQ(newCookiesAt("[::1]"), "");

    cookies.clear();
    EXPECT_TRUE(newCookiesAt("plant:8081").contains("ZELK_SESSION_ID"));
    cookies = {{"ZELK_SESSION_ID", cookies["ZELK_SESSION_ID"]}};
    EXPECT_EQ(newCookiesAt("plant:8081"), "") << "for a program that knows this name only";
}

TEST_F(Web, WithoutALoginNoSpellingGetsAPageAValueAPictureOrACommand)
{
    RequireLogin();
    Measure();
    for (const char* name : {"a.htm", "a.shtml", "a.asp", "a_asp_.css", "sub/b.HTML"})
        Put(name, "SECRET");
    Put("logo.png", "LOGO");
    QFile::link(TestPath("www/a.htm"), TestPath("www/alias.png"));
    WriteTestFile(TestPath("scripts/s.zbs"), "Response.Write \"SECRET\" : I1 = 1");
    const QByteArray command = FormatBytes("SDO:ADC - %d: DO1&SCRIPT:s.zbs;;;1", device.Record().specifier);
    const QByteArray query = '?' + command.toPercentEncoding("&:;");

    for (const char* method : {"GET", "POST"}) {
        for (const QByteArray& path :
             QByteArrayList{"", "a.htm", "A.HTM?x.png", "a.shtml", "a.asp", "a_asp_.css", "alias.png", "a-RELOAD.htm",
                            "sub\\b.html", "./a.htm", "a.htm" + query, query})
            EXPECT_EQ(Ask(method, path).body, "<body>LOGIN <nobr id=zelktext0>N/A</nobr> N/A</body>")
                << path.constData();
        for (const QByteArray& path : QByteArrayList{"logo.png" + query, "page.same" + query, "BAR_3B_3B1_W9_H9~1.jpg"})
            EXPECT_EQ(Ask(method, path).Status(), 403) << path.constData();
        for (const char* path : {"a.htm/", "a.htm.", "a.htm%20", "a.%68tm", "a.htm%00.png", "a.htm\\.", "a.ht*"})
            EXPECT_FALSE(Ask(method, path).body.contains("SECRET")) << path;
        EXPECT_EQ(Ask(method, "logo.png?v=1").body, "LOGO");
    }
    EXPECT_EQ(Post("$PROJECTDATA.TXT" + query, "1,-1"), "1\n");
    EXPECT_EQ(Ask("POST", "$SENDCMD.TXT", command).Status(), 403);
    EXPECT_EQ(Ask("POST", "$INFODATA.TXT", "cmd=1&s.zbs&x").Status(), 403);
    Post("ZELK_LOGIN.ASP" + query, "");
    EXPECT_FALSE(device.DigitalOutput(0));
    EXPECT_EQ(languages.Zelk().Invoke("i1", vbs::Access::Get, {}).Whole(), 0);
}

TEST_F(Web, ALoginLastsAsLongAsTheUserAndHisRight)
{
    EXPECT_EQ(DescrambleLoginField("100200297199297"), "abc");
    EXPECT_EQ(DescrambleLoginField("1002002"), "");
    EXPECT_EQ(DescrambleLoginField("000000206178"), "α");
    EXPECT_EQ(DescrambleLoginField("000000195165"), "Ã¤");
    RequireLogin();
    EXPECT_FALSE(LogIn("Ann", "wrong") || LogIn("Eve") || LogIn("Nobody"));
    EXPECT_NE(Served("SECRET"), "SECRET");

    const std::function<void(UserAdministration&)> losses[] = {
        [](auto& all) { all.users[0].rights.clear(); }, [](auto& all) { all.users.erase(all.users.begin()); },
        [](auto& all) { all.users[0].flags.Set(UserFlag::USER_DEACTIVATED); },
        [](auto& all) { all.users[0].password = HashPassword("Secret2"); }};
    for (const auto& loss : losses) {
        ASSERT_TRUE(LogIn("Ann"));
        EXPECT_FALSE(LogIn("Bob", "wrong"));
        EXPECT_EQ(server.FindSessionUser(session)->name, "Ann");
        EXPECT_EQ(Served("SECRET"), "SECRET");
        ChangeUsers(loss);
        EXPECT_EQ(Post("$PROJECTDATA.TXT", "-1"), "1\n");
        RequireLogin();
        EXPECT_NE(Served("SECRET"), "SECRET");
    }

    ASSERT_TRUE(LogIn("Administrator", "Boss1", "A1"));
    for (int count = 0; count < WebSessions::MostSessions; ++count)
        server.Parts().sessions.AddSession();
    server.StopWebServer();
    EXPECT_EQ(server.FindSessionUser(session), std::nullopt);
    server.StartWebServer();
    EXPECT_EQ(Served("SECRET"), "SECRET");
}

TEST_F(Web, GuessedPasswordsAreCountedReportedAndAnsweredLate)
{
    struct Log : AdminLog {
        void AddAdminLogMessage(const QString& message) override { messages += message; }
        QStringList messages;
        Connection<AdminLog> connection{*this};
    } log;
    RequireLogin();
    ChangeUsers([](UserAdministration& all) { all.settings.disableUserOnFailedLogins = true; });
    ASSERT_TRUE(WriteUserFile());
    const auto secondsOfFailure = [this] {
        const double start = GetPerformanceSeconds();
        EXPECT_FALSE(LogIn("Ann", "wrong"));
        return GetPerformanceSeconds() - start;
    };
    EXPECT_LT(secondsOfFailure(), 2);
    EXPECT_LT(secondsOfFailure(), 2);
    EXPECT_THAT(log.messages, testing::IsEmpty());
    EXPECT_GE(secondsOfFailure(), 3);
    EXPECT_THAT(log.messages, testing::ElementsAre("Too many invalid login attempts for user < Ann > !"));
    EXPECT_FALSE(LogIn("Ann"));
    EXPECT_TRUE(LogIn("Bob"));
}

TEST_F(Web, ALoginGoesOnInASessionThatNobodyKnewBefore)
{
    RequireLogin();
    Get("zelk_login.htm");
    const QString before = session;
    WebSessions& sessions = server.Parts().sessions;
    sessions.SetSessionText(before, "mode", "1");
    ASSERT_TRUE(LogIn("Ann"));
    EXPECT_NE(session, before);
    EXPECT_FALSE(sessions.SessionExists(before));
    EXPECT_EQ(sessions.GetSessionVariable(session, "mode").data, "1");
}

TEST_F(Web, AClockSetBackCostsNoNewBrowserItsSession)
{
    WebSessions& sessions = server.Parts().sessions;
    for (int count = 0; count < WebSessions::MostSessions; ++count)
        sessions.AddSession();
    engine.clock.SetZoneOffset(-3600);
    engine.Pass();
    const QString browser = sessions.AddSession();
    sessions.AddSession();
    EXPECT_TRUE(sessions.SessionExists(browser));
}

TEST_F(Web, AUserSeesHisProjectsAndTheChannelsOfHisGroup)
{
    FindOrCreateGroup(*project, "Boilers");
    SetGroupChannels(*project, "Boilers", std::vector{1});
    Measure();
    RequireLogin();
    ChangeUsers([](UserAdministration& all) { all.users[0].groupPath = "Users\001Boilers\001"; });
    const auto seenBy = [this](const QByteArray& name) {
        EXPECT_TRUE(LogIn(name));
        return Post("$PROJECTDATA.TXT", "1,2,-100").mid(2) + Served("$CU(2;)");
    };
    project->channels[1].settings.unit = "bar";
    EXPECT_EQ(seenBy("Bob"), "1.5\n20.0\n00:00:00\nbar");
    ChangeSettings([](BaseConfigInfo& settings) { settings.web.channelAccessByGroup = true; });
    EXPECT_EQ(seenBy("Ann"), "N/A\n20.0\n00:00:00\nbar");
    EXPECT_EQ(seenBy("Bob"), "N/A\nN/A\n00:00:00\nN/A");
    const QByteArray script = R"(<% SetActiveScriptProject "Plant" : Response.Write GetOnlineData(2) %>)";
    const QByteArray list = "<%= IsArray(GetProjectField(32)) %>";
    EXPECT_EQ(Served(script + list, "a.asp"), "20True");
    project->settings.owners.creatorName = "Eve";
    EXPECT_EQ(seenBy("Ann"), "N/A\nN/A\nN/A\nN/A");
    EXPECT_NE(Served(script, "a.asp"), "20");
    EXPECT_EQ(Served(list, "a.asp"), "False");
}

TEST_F(Web, TwoGoodFilesGiveTlsAndTwoBadOnesNoServer)
{
    const auto restart = [this] {
        server.StopWebServer();
        server.StartWebServer();
        return server.Listener().State();
    };
    const QString certificate = JoinPath(GetProgramFolders().work, "cert/webserver-cert.pem");
    const QString key = JoinPath(GetProgramFolders().work, "cert/webserver-key.pem");
    const TestCertificate good = MakeTestCertificate();
    WriteTestFile(certificate, ReadTestFile(good.certificateFile));
    const QByteArray goodKey = ReadTestFile(good.keyFile);
    EXPECT_EQ(restart(), WS_STATE_RUNNING);
    Put("a.txt", "text");
    EXPECT_EQ(Get("a.txt").body, "text");

    for (const QByteArray& bad : {QByteArray("junk"), ReadTestFile(MakeTestCertificate().keyFile)}) {
        WriteTestFile(key, bad);
        EXPECT_EQ(restart(), WS_STATE_STOPPED);
    }
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(MessageKind::WebServerPortError));

    WriteTestFile(key, goodKey);
    EXPECT_EQ(restart(), WS_STATE_RUNNING);
    const RawClient neverShakesHands(server.Listener().Port());
    RawClient client(server.Listener().Port());
    ASSERT_TRUE(client.socket.StartTls({"localhost", true, certificate}, Peer::Patience));
    client.Send("GET /a.txt HTTP/1.1\r\n\r\n");
    EXPECT_THAT(client.Read().toStdString(), testing::ContainsRegex(";Secure\r\n.*text$"));
}

TEST_F(Web, ATakenPortIsReportedAndStoppingReleasesWhoeverWaits)
{
    Put("a.htm", "SECRET");
    Put("a.asp", "SECRET<% %>");
    RawClient page(server.Listener().Port());
    RawClient script(server.Listener().Port());
    page.Send("GET /a.htm HTTP/1.1\r\n\r\n");
    script.Send("GET /a.asp HTTP/1.1\r\n\r\n");
    ASSERT_TRUE(Eventually([] { return !TheScriptQueue().IsEmpty(); }));
    server.RequestWebServerStop();
    EXPECT_EQ(server.Parts().sessions.TakeSessionFlags("unknown"), 0);
    RequireLogin();
    const HttpRequest poll{.method = HttpRequest::Method::Post, .path = "$PROJECTDATA.TXT"};
    EXPECT_EQ(AnswerWebRequest(poll, server.Parts()).body, "0\n") << "a page that reloads now finds no server";
    server.StopWebServer();
    EXPECT_EQ(page.Read() + script.Read(), "");
    EXPECT_TRUE(Eventually([this] { return !server.HasOpenConnections(); })) << "the stop waited by the test's clock";
    QCoreApplication::processEvents();
    runner.RunNextQueuedScript();

    const TcpPeer other;
    ChangeSettings([&](BaseConfigInfo& settings) { settings.web.port = other.Port(); });
    server.StartWebServer();
    EXPECT_EQ(server.Listener().State(), WS_STATE_STOPPED);
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(MessageKind::WebServerPortError));
}
