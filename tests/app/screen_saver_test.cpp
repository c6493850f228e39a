#include "app/kiosk/screen_saver.h"
#include "support/child_process.h"

#include <QTest>
#include <QtDBus/QDBusConnection>
#include <QtDBus/QDBusConnectionInterface>
#include <QtDBus/QDBusMessage>
#include <QtDBus/QDBusVirtualObject>

#include <gtest/gtest.h>

namespace {

/// The desktop's part.
class ScreenSaver : public QDBusVirtualObject {
public:
    int inhibitions = 0;

    QString introspect(const QString& /*path*/) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& connection) override
    {
        inhibitions += message.member() == "Inhibit" ? 1 : -1;
        return connection.send(message.createReply(7U));
    }
};

} // namespace

TEST(ScreenSaver, StaysOffAlsoWhenTheDesktopStartsItLaterOrAnew)
{
    ChildProcess bus("dbus-daemon", {"--session", "--print-address"});
    const QByteArray address = bus.ReadLine();
    qputenv("DBUS_SESSION_BUS_ADDRESS", address);
    SetScreenSaverActive(false);
    QDBusConnection::sessionBus().interface()->isServiceRegistered("any"); // answered after the request

    QDBusConnection desktop = QDBusConnection::connectToBus(QString::fromLatin1(address), "desktop");
    for (const int start : {1, 2}) {
        ScreenSaver saver;
        ASSERT_TRUE(desktop.registerVirtualObject("/org/freedesktop/ScreenSaver", &saver));
        ASSERT_TRUE(desktop.registerService("org.freedesktop.ScreenSaver"));
        EXPECT_TRUE(QTest::qWaitFor([&] {
            SetScreenSaverActive(false);
            return saver.inhibitions > 0;
        })) << start;
        EXPECT_EQ(saver.inhibitions, 1);
        if (start == 2) {
            SetScreenSaverActive(true);
            EXPECT_TRUE(QTest::qWaitFor([&] { return saver.inhibitions == 0; }));
        }
        desktop.unregisterService("org.freedesktop.ScreenSaver");
        desktop.unregisterObject("/org/freedesktop/ScreenSaver");
    }
}
