#pragma once

#include "common/connector.h"
#include "engine/hooks/web_notifications.h"
#include "features/web/http/http_listener.h"
#include "features/web/scripts/sessions_for_scripts.h"
#include "features/web/web_request.h"

/// Serves the web folder to browsers. It is connected for as long as it lives, and listens once it is started.
/// GUI thread, but for what its interface allows.
class WebServer final : public WebNotifications {
public:
    explicit WebServer(PageImagePainter paintImage);
    ~WebServer() override;

    /// Gives all later scripts the object "Response".
    static void PublishToScripts();

    void SetSessionUpdateFlags(WebUpdate update) override;
    std::optional<WebSessionUser> FindSessionUser(const QString& session) override;
    void StartWebServer() override;
    void StopWebServer() override;
    void RequestWebServerStop() override;
    bool HasOpenConnections() override { return m_listener.ActiveConnections() > 0; }

    const HttpListener& Listener() const { return m_listener; }
    WebServerParts& Parts() { return m_parts; }

private:
    WebServerParts m_parts;
    SessionsForScripts m_forScripts{m_parts.sessions};
    HttpListener m_listener;
    Connection<WebNotifications> m_connection{*this};
};
