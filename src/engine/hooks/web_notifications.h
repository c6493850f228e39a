#pragma once

#include <QString>

#include <cstdint>
#include <optional>

/// What the browsers have to fetch again.
enum class WebUpdate : std::uint32_t {
    Projects = 0x1,
    AlarmsAndOutputs = 0x2,
};

struct WebSessionUser {
    QString name;
    QString userId;
    bool loggedIn = false;
};

/// The web server, as the rest of the program sees it. Unconnected, it is off.
class WebNotifications {
public:
    virtual ~WebNotifications() = default;

    /// Any thread.
    virtual void SetSessionUpdateFlags(WebUpdate) {}
    /// Nothing for an unknown session. Any thread.
    virtual std::optional<WebSessionUser> FindSessionUser(const QString& /*session*/) { return std::nullopt; }

    /// Starts it if the settings enable it. GUI thread.
    virtual void StartWebServer() {}
    virtual void StopWebServer() {}

    /// The program is ending: the server takes no new work.
    virtual void RequestWebServerStop() {}
    virtual bool HasOpenConnections() { return false; }
};
