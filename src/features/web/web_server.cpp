#include "features/web/web_server.h"

#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/scripting/script_languages.h"
#include "platform/path_mapper.h"

namespace {

using Identity = std::shared_ptr<const platform::TlsIdentity>;

const char* FaultText(platform::TlsIdentityFault fault)
{
    using enum platform::TlsIdentityFault;
    return fault == Certificate ? "Webserver certificate err"
           : fault == Key       ? "Webserver key err"
                                : "Webserver key mismatch err";
}

void ReportStartFailure(const QString& reason)
{
    TraceCategory(WebTraceCategory, reason);
    WriteLogLine(reason);
    AddDeviceMessage(MessageKind::WebServerPortError);
}

/// Null unless both files are there. Nothing when they are, but cannot be used: whoever put them there does not want
/// plain HTTP.
std::optional<Identity> LoadWebServerCertificates()
{
    const QString certificate = platform::MapPath(JoinPath(GetProgramFolders().work, "cert\\webserver-cert.pem"));
    const QString key = platform::MapPath(JoinPath(GetProgramFolders().work, "cert\\webserver-key.pem"));
    const auto loaded = platform::LoadTlsIdentity(certificate, key);
    if (const Identity* identity = std::get_if<Identity>(&loaded))
        return *identity;
    const QString fault = FaultText(std::get<platform::TlsIdentityFault>(loaded));
    WriteTrace(fault);
    if (!FileExists(certificate) || !FileExists(key))
        return Identity();
    ReportStartFailure(fault);
    return std::nullopt;
}

/// Scripts outlive the server.
std::shared_ptr<ScriptResponse> ResponseOfCurrentScript()
{
    auto* server = dynamic_cast<WebServer*>(&Connected<WebNotifications>());
    return server ? server->Parts().scripts.ResponseOf(CurrentScript().runNumber) : std::make_shared<ScriptResponse>();
}

} // namespace

WebServer::WebServer(PageImagePainter paintImage)
    : m_listener([this](const HttpRequest& request) { return AnswerWebRequest(request, m_parts); })
{
    m_parts.paintImage = std::move(paintImage);
}

WebServer::~WebServer()
{
    StopWebServer();
}

void WebServer::PublishToScripts()
{
    TheScriptLanguages().AddScriptItemName("Response", MakeResponseObject(ResponseOfCurrentScript));
}

void WebServer::SetSessionUpdateFlags(WebUpdate update)
{
    m_parts.sessions.SetSessionUpdateFlags(static_cast<int>(update));
}

std::optional<WebSessionUser> WebServer::FindSessionUser(const QString& session)
{
    const std::optional<WebUser> user = m_parts.sessions.GetSessionUser(session);
    return user ? std::optional(WebSessionUser{user->loginName, user->userId, user->loggedIn}) : std::nullopt;
}

void WebServer::StartWebServer()
{
    const WebSettings settings = Settings()->web;
    if (!settings.active || m_listener.State() != WS_STATE_STOPPED)
        return;
    const std::optional<Identity> identity = LoadWebServerCertificates();
    if (!identity)
        return;
    m_parts.gui.SetOpen(true);
    m_parts.sessions.SetRunning(true);
    const QString address = Startup()->publicListenAddress;
    const int port = static_cast<std::uint16_t>(settings.port);
    if (m_listener.Start(address, port, *identity))
        return;
    StopWebServer();
    ReportStartFailure(Format("Webserver bind error! %s:%d is taken, or needs a privilege", address, port));
}

void WebServer::RequestWebServerStop()
{
    m_listener.RequestStop();
    m_parts.sessions.SetRunning(false);
}

void WebServer::StopWebServer()
{
    RequestWebServerStop();
    m_parts.gui.SetOpen(false);
    m_listener.Stop();
}
