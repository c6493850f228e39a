#include "app/kiosk/screen_saver.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>

#include <optional>

namespace {

constexpr auto Service = "org.freedesktop.ScreenSaver";

QDBusPendingCall CallScreenSaver(const char* method, const QVariantList& arguments)
{
    constexpr int TimeoutMilliseconds = 1000;
    QDBusMessage call = QDBusMessage::createMethodCall(Service, "/org/freedesktop/ScreenSaver", Service, method);
    call.setArguments(arguments);
    return QDBusConnection::sessionBus().asyncCall(call, TimeoutMilliseconds);
}

} // namespace

void SetScreenSaverActive(bool on)
{
    static auto& inhibition = *new std::optional<QDBusPendingReply<uint>>;
    if (on != inhibition.has_value())
        return;
    if (!on) {
        // The desktop may start its screen saver after this program, or anew. That one has not heard of the request.
        static auto& newSavers =
            *new QDBusServiceWatcher(Service, QDBusConnection::sessionBus(), QDBusServiceWatcher::WatchForRegistration);
        static const auto connection =
            QObject::connect(&newSavers, &QDBusServiceWatcher::serviceRegistered, [] { inhibition.reset(); });
        inhibition = CallScreenSaver("Inhibit", {"ZELK", "Showing a measurement"});
        return;
    }
    inhibition->waitForFinished();
    if (inhibition->isValid())
        CallScreenSaver("UnInhibit", {inhibition->value()});
    inhibition.reset();
}

void StartScreenSaver()
{
    CallScreenSaver("SetActive", {true});
}
