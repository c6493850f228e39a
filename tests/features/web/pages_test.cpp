#include "support/web_rig.h"

#include "common/strings/hex_text.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/saving/save_manager.h"
#include "features/batch/session/batch_manager.h"
#include "features/web/scripts/script_pages.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;
using testing::Not;

class WebPages : public WebRig {};

} // namespace

TEST_F(WebPages, TextElementsAreReplacedOnceAndEscaped)
{
    Measure();
    ChannelSettings& first = project->channels[0].settings;
    first.tag = "x$CT(1;)";
    first.unit = "°C";
    first.comment = "<b>'\"";
    first.color = Rgb(1, 2, 0xAB);
    const auto live = [](const QByteArray& text) { return "<nobr id=zelktext0>" + text + "</nobr>"; };
    const std::pair<QByteArray, QByteArray> cases[] = {
        {"$$CV(1;) 100$$ $(x) \xE4 $", "$CV(1;) 100$ $(x) \xE4 $"},
        {"a$CV(2;plant)b", "a" + live("20.0") + "b"},
        {"$CV(9;*)", live("N/A")},
        {"$CV(1;Copy (2) (3)) (x)", live("N/A") + " (x)"},
        {"$CT(1;a(b)$CT(1;a(b)", "N/AN/A"},
        {"$cv(1;)$CU(1;Other)", "N/AN/A"},
        {"$CT(1;)|$CU(1;)|$CC(1;)", "x&#36;CT(1;)|\xC2\xB0"
                                    "C|&lt;b&gt;&#39;&quot;"},
        {"\xD6l $CU(1;)", "\xD6l &#176;C"},
        {"<meta charset=iso-8859-1>$CU(1;)", "<meta charset=iso-8859-1>&#176;C"},
        {"<body>$CU(1;)", "<body>&#176;C"},
        {"<meta charset=\"UTF-8\"><body>\xE4$CU(1;)", "<meta charset=\"UTF-8\"><body>\xE4\xC2\xB0"
                                                      "C"},
        {"$CO(1;)$CO(7;)", "#0102AB#000000"},
        {"$T(1,)", live("00:00:00")},
        {"$T(0,Plant)", live("N/A")},
        {"$TC(Other) $T(1,Other) $CT(1;", "$TC(Other) $T(1,Other) $CT(1;"},
        {"<p alt=\"$LED;;A1\"> <img> $CMD:x\" >", "<p alt=\"$LED;;A1\"> <img> $CMD:x\" >"}};
    for (const auto& [page, expected] : cases)
        EXPECT_EQ(Served(page), expected);
    EXPECT_THAT(Served("$TIMEx$date").toStdString(),
                testing::MatchesRegex("<nobr id=zelktext0>[0-9:]{8}</nobr>x<nobr id=zelktext1>[0-9.]{10}</nobr>"));
}

TEST_F(WebPages, TheSampleStartPageListsTheValuesOfTheProjectThatItNames)
{
    const auto other = engine.MakeProject(engine.devices.AddScripted(1).Index(), "Other");
    engine.Start(*other);
    engine.Run(3);
    WriteTestUsers({}); // but no page asks who is there
    other->settings.owners = {"Ann", "7"};
    const QByteArray page = Served(ReadTestFile(ProgramFolderOfBuild() + "/web/index.asp"), "index.asp");
    EXPECT_TRUE(page.contains("<span>Other</span>"));
    EXPECT_EQ(page.count("<li "), 1) << "though another one is open before it";

    Measure();
    project->settings.owners.creatorName = "Bob";
    RequireLogin();
    ASSERT_TRUE(LogIn("Ann"));
    const QByteArray ofAnn = Get("index.asp").body;
    EXPECT_TRUE(ofAnn.contains("<span>Other</span>") && !ofAnn.contains("N/A")) << "though another one runs before it";
}

TEST_F(WebPages, WithoutANameTheFirstRunningProjectIsShownAlsoWhenItStartsAgain)
{
    const auto other = engine.MakeProject(engine.devices.AddScripted(1).Index(), "Other");
    other->channels[0].settings.tag = "second";
    project->channels[0].settings.tag = "first";
    engine.Start(*other);
    for (const bool runs : {true, false, true}) {
        runs ? Measure() : engine.Stop(*project);
        EXPECT_EQ(Served("$CT(1;)"), runs ? "first" : "second");
    }
}

TEST_F(WebPages, ImageTagsGetNamesThatSayWhatTheyShow)
{
    EXPECT_THAT(Served("<IMG id=\"own\" SRC='x.png'\n WIDTH=40 alt='$LED;PLANT1;A1;1' height=\"auto\">").toStdString(),
                testing::MatchesRegex("<IMG id='zelkimg0'  SRC=\"LED_3BPLANT1_3BA1_3B1_W40_H800~[0-9]{14}[0-9A-F]{4}"
                                      "\\.jpg\"\n WIDTH=40  height=\"auto\">"));

    const QString awkward = "D:\\a b/c_W1~?&#%.-ä.baf";
    const QString name = MakeImageSource(MakeImageName("$BATCHGRAPHIC;" + awkward + ";60;0A$B", 99999, -3));
    EXPECT_EQ(name.count(QRegularExpression("[\\\\/ ~?&#%]")), 1);
    const PageImage image = ParseImageName("sub/" + name).value();
    EXPECT_EQ(image.kind, PageImageKind::BatchGraphic);
    EXPECT_EQ(image.subject, awkward);
    EXPECT_EQ(image.fields, QStringList({"60", "0A$B"}));
    EXPECT_EQ(std::pair(image.width, image.height), std::pair(4096, 1));
    EXPECT_EQ(ParseImageName("TREND_3bCONTROLLED_3B600_Wx.jpg")->kind, PageImageKind::Trend);
    EXPECT_EQ(ParseImageName("RA_3B_W.jpg")->width, 100);
    EXPECT_FALSE(ParseImageName("led_3B_W1_H1.jpg") || ParseImageName("LED_3B.jpg"));
}

TEST_F(WebPages, TheScriptsAddressEachItemByItsLineAndEachImageByItsId)
{
    const std::string page =
        Served("<BODY class=x>$CV(3;A)$CV(2;B\"<)$CV(1;A)$CV(3;A)<img src=b.png alt=\"$CMD:SSV:id=a>'\\\">"
               "<img src=x alt=\"$GRAPHIC;A\"><img src=x alt=\"$BAR;A;1\"><img alt=\"$LED;A;A1\"></Body>")
            .toStdString();
    EXPECT_THAT(page, testing::StartsWith("<BODY class=x>\r\n<SCRIPT LANGUAGE=\"JavaScript\">\r\nvar xmlHttpSend"));
    for (
        const char* piece :
        {R"x(<img id='zelkimg0' src=b.png  onmousedown="mousedown('SSV:id=a>\x27\x5C','zelkimg0')" onmouseup="mouseup('zelkimg0')">)x",
         "window.setInterval(timer, 5000);", R"(var params = "A\t1,3\nB\x22\x3C\t2\n";)",
         "('zelktext0').textContent = channeldata[2]", "('zelktext1').textContent = channeldata[3]",
         "('zelktext2').textContent = channeldata[1]", "('zelktext3').textContent = channeldata[2]",
         "srcfn = 'BAR_3BA_3B1_W32_H32~'+ myDate.getTime()+'.jpg';\r\nupdateimage('zelkimg2',srcfn) ;",
         "('zelkimg3').src = 'LED_3BA_3BA1_W32_H32~'+"})
        EXPECT_THAT(page, HasSubstr(piece));
    EXPECT_THAT(page, Not(HasSubstr("'GRAPHIC")));

    Measure();
    EXPECT_THAT(Served("$CV(2;)$CV(1;)$TC()$DATE$T(2,)</body>").toStdString(), HasSubstr(R"("*\t-101,-1,0-2\n")"));

    EXPECT_EQ(Served("<body></body>"), "<body></body>");
    server.Parts().sessions.SetSessionPageRefresh(session, PageRefresh::AlwaysPoll, false);
    EXPECT_TRUE(Served("<body></body>").contains("setInterval"));
    ChangeSettings([](BaseConfigInfo& settings) { settings.web.refresh = false; });
    EXPECT_FALSE(Served("<body>$TIME</body>").contains("setInterval"));
}

TEST(ScriptPages, TextBecomesWriteStatements)
{
    QString script;
    EXPECT_FALSE(ConvertAspToScript("a\"<% = x %>b\r\n\n<% If y %>c<% open", script));
    EXPECT_EQ(script, "Response.Write \"a\"\"\"\r\nResponse.Write  x \r\nResponse.Write \"b\" & vbCrLf\r\n"
                      "Response.Write \"\" & vbCrLf\r\nIf y \r\nResponse.Write \"c\"\r\n");
}

TEST_F(WebPages, ScriptPagesRunAsVbScriptAndTheirOutputIsMarkUp)
{
    Measure();
    ChangeStartupSettings([](StartupSettings& settings) { settings.scriptLanguage = ScriptLanguage::JScript; });
    const std::pair<QByteArray, QByteArray> cases[] = {
        {"<% For n = 1 To 2 %>$CO(<%= 8 + n %>;)<% Next %>", "#000000#000000"},
        {"a<% Response.End %>b<% Response.Buffer = False %>", "a"},
        {"a<% Response.End : Response.Redirect \"x\" : Response.Clear %>b<%= Response.Buffer %>", "bTrue"},
        {"before<% Fail %>after", "before"},
        {"\xC3\xA4<%= ChrW(937) %>", "\xC3\xA4\xCE\xA9"},
        {"\xE4<%= Chr(176) %>", "\xE4\xB0"}};
    for (const auto& [page, expected] : cases)
        EXPECT_EQ(Served(page, "a.asp"), expected);
    EXPECT_EQ(Served("<%= 1 + 1 %>", "a_Asp_.css"), "2");
}

TEST_F(WebPages, CookiesGoWithTheAnswerAndCannotWriteLinesOfTheirOwn)
{
    Put("a.asp", R"(<%
        Response.Cookies("plain") = 5
        Response.Cookies("plain").Path = "/x"
        Response.Cookies("plain").Secure = True
        Response.Cookies("keys")("a") = 1
        Response.Cookies("keys").Item("b") = ""
        Response.Cookies("keys") = "ignored"
        Response.Cookies("keys").Expires = #12/24/2030 13:05:09#
        Response.Cookies("gone") = ""
        Response.Cookies("long") = String(2043, "x")
        For Each name In Response.Cookies : Response.Write name & Response.Cookies(name).HasKeys & " " : Next
        For Each key In Response.Cookies("keys") : Response.Write key & Response.Cookies("keys")(key) : Next
        On Error Resume Next
        Response.Cookies("evil") = "a" & vbCrLf & "X: 1"
        Response.Write " " & Err.Number & Response.Cookies.Count & Response.Cookies.Key(1) & Response.Cookies.Key(9)
        Response.Write Response.Cookies("plain") %>)");
    const WebReply reply = Get("a.asp");
    EXPECT_EQ(reply.body, "plainFalse keysTrue goneFalse longFalse a1b 54keys5");
    EXPECT_THAT(reply.head.toStdString(), HasSubstr("Set-Cookie: plain=5; version=1;path=/x;secure= \r\n"
                                                    "Set-Cookie: keys=a=1&b; expires=Tue, 24-Dec-2030 13:05:09 GMT\r\n"
                                                    "Set-Cookie: gone=; version=1;max-age=0\r\nConnection"));

    Put("b.asp", R"(x<% Response.Cookies("c") = 1 : Response.Redirect "1" : Response.Redirect "c.htm?n=2" %>)");
    EXPECT_THAT(Get("b.asp").head.toStdString(), HasSubstr("Location: /c.htm?n=2\r\nSet-Cookie: c=1\r\nConnection"));
}

TEST_F(WebPages, OnlyScriptsOfTheTwoFoldersRunAndEachWritesToItsOwnBrowser)
{
    const QByteArray code = "I1 = I1 + 1 : Response.Write \"out\" & I1";
    for (const char* file : {"scripts/s.zbs", "www/w.zbs", "elsewhere.zbs"})
        WriteTestFile(TestPath(file), code);
    for (const QByteArray& file : QByteArrayList{TestPath("elsewhere.zbs").toUtf8(), "../elsewhere.zbs", "none.zbs"}) {
        Post("$SENDCMD.TXT", "SCRIPT:" + file + ";;;1");
        EXPECT_EQ(Post("$INFODATA.TXT", "cmd=1&" + file + "&x"), "");
    }
    EXPECT_EQ(Post("$INFODATA.TXT", "cmd=1&s.zbs"), "");
    EXPECT_EQ(Post("$INFODATA.TXT", "cmd=1&S.ZBS&x"), "out1");
    EXPECT_EQ(Post("$INFODATA.TXT?SCRIPT:s.zbs&SCRIPT:w.zbs", "cmd=1&" + TestPath("www/w.zbs").toUtf8() + "&x"),
              "out4");

    WriteTestFile(TestPath("scripts/p.zbs"), "SetChannelTag 1, \"set\"");
    Post("$SENDCMD.TXT", "SCRIPT:p.zbs;text;Plant;1");
    EXPECT_EQ(project->channels[0].settings.tag, "set");
}

TEST_F(WebPages, ScriptsWorkOnTheSessionOfTheirBrowser)
{
    Measure();
    RequireLogin();
    ASSERT_TRUE(LogIn("Ann"));
    Get("page.same?SSV:mode=4");
    EXPECT_EQ(Served(R"(<% WSSetSessionVariable "n", WSGetSessionVariable("mode") + 1, 0 %><%= WSGetUser %>)", "a.asp"),
              "Ann");
    EXPECT_EQ(Served(R"(<%= WSGetSessionVariable("n") & WSRemoveSession(0) %>)", "a.asp"), "51");
    EXPECT_TRUE(Served("SECRET").contains("LOGIN"));
}

TEST_F(WebPages, ScriptsRecordWhatTheyDoInTheNameOfTheBrowsersUser)
{
    AlarmLevelSettings& level = SetTestAlarm(project->channels[1], 0, ALARM_TYPE_H, "10");
    level.flags.Set(ALARM_FLAG_LOG);
    level.actions[0] = AddAlarmAction(project->settings.alarms, {.type = ALARM_ACTION_MESSAGE, .text = "Too hot"});
    Measure();
    Served("x"); // begins the session
    WriteTestFile(TestPath("scripts/o.zbs"), "LogEvent Now, \"Valve open\", 0");
    Post("$SENDCMD.TXT", "SCRIPT:o.zbs;;Plant;1");
    RequireLogin();
    TheAuditTrail().SetActive(true);
    ASSERT_TRUE(LogIn("Ann"));
    EXPECT_EQ(TheAuditTrail().RecentRecords().front().texts,
              (AuditTexts{.user = "Ann", .userId = "7", .computer = "127.0.0.1"}));
    SetLoginSession({.loggedIn = true, .loginName = "Bob"});
    WriteTestFile(TestPath("scripts/s.zbs"), "LogEvent Now, \"Valve shut\", 0 : AckChannelAlarm 2, 1, 0, \"\", 0\n"
                                             "SetChannelEvent Now, 2, \"too hot\", 1, -1");
    Post("$SENDCMD.TXT", "SCRIPT:s.zbs;;Plant;1");
    ASSERT_EQ(project->events.log.size(), 2u);
    EXPECT_EQ(project->events.log[0].userName, "");
    EXPECT_EQ(project->events.log[1].userName, "Ann");
    ASSERT_EQ(project->channels[1].events.size(), 1u);
    EXPECT_EQ(project->channels[1].events[0].userName, "Ann");
    TheSaveManager().Drain();
    EXPECT_TRUE(ReadTestFile(GetAlarmFiles(*project).value(0)).contains(ScrambleToHex("Ann")));
}

TEST_F(WebPages, ScriptsListWhatTheUserMaySeeAndMoveTheTimeCounter)
{
    FindOrCreateGroup(*project, "Boilers\tTimers");
    SetGroupChannels(*project, "Boilers", std::vector{1});
    Measure();
    RequireLogin();
    ChangeUsers([](UserAdministration& all) { all.users[0].groupPath = "Users\001Boilers\001"; });
    ChangeSettings([](BaseConfigInfo& settings) { settings.web.channelAccessByGroup = true; });
    ASSERT_TRUE(LogIn("Ann"));
    WriteTestFile(TestPath("scripts/s.zbs"), R"(SetTimeCounterOffset 3600, 0
        For Each n In WSGetProjectChannelField("", 0) : seen = seen & n : Next
        WSSetSessionVariable "seen", seen, 0)");
    Post("$SENDCMD.TXT", "SCRIPT:s.zbs;;Plant;1");
    EXPECT_THAT(Served(R"(<%= WSGetSessionVariable("seen") %>$TC())", "a.asp").toStdString(),
                testing::StartsWith("2<nobr id=zelktext0>01:0"));
    const QByteArray tree = Served(R"(<%= WSMakeGMString("Plant", "g" & vbLf & "c" & vbLf & "pick", 0) %>)", "a.asp");
    EXPECT_TRUE(tree.contains("<li class='g'>") && tree.contains("0Boilers&#36;Timers')")) << tree.constData();
    engine.Stop(*project);
    EXPECT_EQ(Served("$TC(Plant)"), "<nobr id=zelktext0>01:00:00</nobr>");
}

TEST_F(WebPages, AProjectIsOpenedInTheNameOfTheBrowsersUserAndOnlyThen)
{
    BatchSessionInfo units;
    units.file = TestPath("plant.bms");
    units.database = database;
    units.folder = folder;
    units.units.resize(1);
    ASSERT_TRUE(TheBatchManager().Adopt(units));
    RequireLogin();
    ASSERT_TRUE(LogIn("Ann"));
    const QString path = TestPath("Second.pro");
    const QByteArray page =
        "<% On Error Resume Next : BatchSetUnitProject 1, \"" + path.toUtf8() + "\", \"\", \"\", 0 %>";
    Served(page, "a.asp");
    EXPECT_FALSE(TakePendingOpen(path));

    ASSERT_TRUE(SaveProjectFileAs(*project, path));
    Served(page, "a.asp");
    const std::shared_ptr<CProject> opened = FindLoadedProject(path);
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->document.openInfo.auditUser, "Ann");
}
