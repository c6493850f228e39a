#pragma once

#include "support/child_process.h"
#include "support/peers.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QTest>

#include <gtest/gtest.h>

inline constexpr int BrowserPatience = 60000;

inline QByteArray Curl(const QStringList& arguments)
{
    QProcess curl;
    curl.start("curl", QStringList{"--silent", "--insecure", "--noproxy", "*"} + arguments);
    // Not by waiting in QProcess: the server may be in this process.
    EXPECT_TRUE(QTest::qWaitFor([&curl] { return curl.state() == QProcess::NotRunning; }, BrowserPatience));
    return curl.readAllStandardOutput();
}

/// Chromium, through its WebDriver server.
class Browser {
public:
    Browser()
    {
        EXPECT_TRUE(QTest::qWaitFor([this] { return !Curl({m_url + "/status"}).isEmpty(); }, BrowserPatience));
        const QJsonArray arguments{"--headless", "--no-sandbox", "--disable-gpu", "--disable-dev-shm-usage",
                                   // A browser on a pipe ends with its driver.
                                   "--remote-debugging-pipe", "--no-proxy-server",
                                   "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1"};
        const QJsonObject wishes{{"acceptInsecureCerts", true},
                                 {"goog:chromeOptions", QJsonObject{{"args", arguments}}}};
        m_url += "/session";
        m_url += '/' + Call("", {{"capabilities", QJsonObject{{"alwaysMatch", wishes}}}})["sessionId"].toString();
    }

    ~Browser() { Curl({"-X", "DELETE", m_url}); }

    void Open(const QString& url) { Call("/url", {{"url", url}}); }
    void Type(const QString& selector, const QString& text) { Call(Element(selector) + "/value", {{"text", text}}); }
    void Click(const QString& selector) { Call(Element(selector) + "/click", {}); }

    QJsonValue Evaluate(const QString& expression)
    {
        return Call("/execute/sync", {{"script", "return " + expression}, {"args", QJsonArray()}});
    }

    bool Sees(const QString& condition)
    {
        if (QTest::qWaitFor([&] { return Evaluate(condition).toBool(); }, BrowserPatience))
            return true;
        ADD_FAILURE() << "The page shows: " << qPrintable(Evaluate("document.body.innerText").toString());
        return false;
    }

private:
    QJsonValue Call(const QString& path, const QJsonObject& request)
    {
        return QJsonDocument::fromJson(Curl({"--data-raw", QJsonDocument(request).toJson(), m_url + path}))["value"];
    }

    QString Element(const QString& selector)
    {
        const QJsonObject found = Call("/element", {{"using", "css selector"}, {"value", selector}}).toObject();
        return "/element/" + found.value(found.keys().value(0)).toString();
    }

    const QString m_port = QString::number(FreePort());
    ChildProcess m_driver{"chromedriver", {"--port=" + m_port}};
    QString m_url = "http://127.0.0.1:" + m_port;
};
