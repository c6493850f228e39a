#include "features/web/http/http_listener.h"

#include "support/web_rig.h"

#include <random>

#include <gmock/gmock.h>

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class Http : public testing::Test {
protected:
    Http() { EXPECT_TRUE(listener.Start("127.0.0.1", 0)); }

    std::string Exchange(const QByteArray& request)
    {
        RawClient client(listener.Port());
        client.Send(request);
        client.socket.ShutdownSending();
        return client.Read().toStdString();
    }

    HttpListener listener{[](const HttpRequest& request) {
        return HttpAnswer{.body = '<' + request.path.toUtf8() + '|' + request.body + '>'};
    }};
};

} // namespace

TEST_F(Http, RequestsAreDecodedAndBadOnesRefused)
{
    const QByteArray most(9999, 'x');
    const std::pair<QByteArray, QByteArray> cases[] = {
        {"GET / HTTP/1.1\n\n", "<|>"},
        {"GET /a%20b+%%41%-%4 HTTP/1.1\r\n\r\n", "<a b+%A%-%4|>"},
        {"GET /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "<a|>"},
        {"GET /%C3%A4-RELOAD.htm HTTP/1.0\r\n\r\n", "<\xC3\xA4.htm|>"},
        {"POST /a%20-RELOAD.b HTTP/1.1\r\ncontent-length: 4\r\n\r\na\n\nbMORE", "<a%20.b|a\n\nb>"},
        {"POST /a HTTP/1.1\r\nContent-Length:9999\r\n\r\n" + most, "|" + most + ">"},
        {"POST /a HTTP/1.1\r\nContent-Length: 10000\r\n\r\nx" + most, "<a|>"}};
    for (const auto& [request, ending] : cases)
        EXPECT_THAT(Exchange(request), EndsWith(ending.toStdString()));
    EXPECT_THAT(Exchange("POST /$SENDCMD.TXT HTTP/1.1\r\nContent-Length: 8\r\n\r\nSDO:DO1"),
                StartsWith("HTTP/1.0 408 Request Timeout\r\n"))
        << "it was to switch DO12";
    for (const char* line : {"GET", "GET /a", "GET HTTP/1.1", "get /a HTTP/1.1", "PUT /a HTTP/1.1", "",
                             "POST /$SENDCMD.TXT HTTP/1.1\r\nTransfer-Encoding: chunked"})
        EXPECT_THAT(Exchange(QByteArray(line) + "\r\n\r\n"),
                    AllOf(StartsWith("HTTP/1.0 400 Bad Request\r\nServer: ZELK\r\n"), EndsWith("\r\n\r\n")))
            << line;
    EXPECT_EQ(Exchange("GET /" + QByteArray(100000, 'a') + " HTTP/1.1\r\n\r\n"), "");
}

TEST_F(Http, OnlyAGetKeepsItsConnectionAndOnlyForAWhile)
{
    RawClient client(listener.Port());
    client.Send("GET /1 HTTP/1.1\r\nconnection: keep-alive\r\n\r\n");
    EXPECT_EQ(client.Read(">"), "HTTP/1.1 200 OK\r\nServer: ZELK\r\nContent-Length: 4\r\n\r\n<1|>");
    client.Send("POST /2 HTTP/1.1\r\nConnection: Keep-Alive\r\n\r\n");
    EXPECT_EQ(client.Read(), "HTTP/1.1 200 OK\r\nServer: ZELK\r\nConnection: close\r\nContent-Length: 4\r\n\r\n<2|>");

    listener.Stop();
    listener.SetPatience(std::chrono::milliseconds(50));
    ASSERT_TRUE(listener.Start("127.0.0.1", 0));
    EXPECT_TRUE(RawClient(listener.Port()).Read().startsWith("HTTP/1.0 408 Request Timeout\r\n"));
}

TEST_F(Http, SilentClientsAndRandomBytesKeepNobodyOut)
{
    std::list<RawClient> silent;
    for (int count = 0; count < HttpListener::MostConnections + 40; ++count)
        silent.emplace_back(listener.Port());
    std::mt19937 random(1);
    for (int round = 0; round < 100; ++round) {
        QByteArray noise = round % 2 ? "POST /" : "GET /%";
        std::generate_n(std::back_inserter(noise), random() % 300, [&] { return static_cast<char>(random()); });
        Exchange(noise.mid(round % 3 == 0) + " HTTP/1.1\n\n");
    }
    EXPECT_THAT(Exchange("GET /a HTTP/1.1\r\n\r\n"), EndsWith("<a|>"));
    EXPECT_TRUE(Eventually([&] { return listener.ActiveConnections() <= HttpListener::MostConnections; }));
    listener.Stop();
    EXPECT_TRUE(Eventually([&] { return listener.ActiveConnections() == 0; }));
}

TEST(HttpAnswers, RedirectsStayOnThisServerAndTracesKeepNoSecrets)
{
    const HttpAnswer moved = BuildCommandAnswer("//\\evil\r\nX: \"<a>%.htm", TargetForm::Path);
    EXPECT_EQ(moved.lines, "Location: /%5Cevil%0D%0AX%3A%20%22%3Ca%3E%25.htm\r\n");
    EXPECT_TRUE(moved.body.contains("<a HREF=\"/%5Cevil%0D%0AX%3A%20%22%3Ca%3E%25.htm\">here</a>"));
    EXPECT_EQ(BuildCommandAnswer("b.asp?x=1%20&y=\n", TargetForm::Url).lines, "Location: /b.asp?x=1%20&y=%0A\r\n");
    EXPECT_EQ(BuildCommandAnswer("Page.Same", TargetForm::Url).status, HttpStatus::NoResponse);
    EXPECT_EQ(MaskSecrets("GET /\r\ncookie: a=1\r\nSet-Cookie: b\r\n\r\nPASSWORD=123&LOGIN=4"),
              "GET /\r\ncookie: ****\r\nSet-Cookie: ****\r\n\r\nPASSWORD ****&LOGIN=4");
}
