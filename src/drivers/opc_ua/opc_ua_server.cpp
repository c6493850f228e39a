#include "drivers/opc_ua/opc_ua_server.h"

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "drivers/opc/texts.h"
#include "engine/devices/last_device_error.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>

using namespace std::chrono_literals;

namespace {

constexpr auto ServerLimit = 10s;
constexpr char CertificateFile[] = "cert/zelkopcua_cert.der";
constexpr char KeyFile[] = "cert/zelkopcua_private_key.pem";

const char* NameOf(opcua::SecurityMode mode)
{
    constexpr const char* Names[] = {"Invalid", "None", "Sign", "SignAndEncrypt"};
    const auto index = static_cast<std::size_t>(mode);
    return index < std::size(Names) ? Names[index] : "?";
}

const char* NameOf(opcua::TokenType type)
{
    constexpr const char* Names[] = {"Anonymous", "UserName", "Certificate", "IssuedToken"};
    const auto index = static_cast<std::size_t>(type);
    return index < std::size(Names) ? Names[index] : "?";
}

struct Choice {
    const opcua::Endpoint* endpoint = nullptr;
    const opcua::UserTokenPolicy* login = nullptr;
};

/// The last one that fits, but never a readable password where the server also takes a protected one.
Choice ChooseLogin(const std::vector<opcua::Endpoint>& endpoints, OPCUALoginMethod method)
{
    Choice choice;
    for (int number = 0; number < std::ssize(endpoints); ++number) {
        const opcua::Endpoint& endpoint = endpoints[number];
        WriteTrace(Format("Endpoint %d:\nURL:                 %s\nMessage security:    %s\nSecurity policy:     %s\n",
                          number, endpoint.url, NameOf(endpoint.mode), endpoint.securityPolicy));
        if (!endpoint.IsOpen())
            continue;
        for (int position = 0; position < std::ssize(endpoint.logins); ++position) {
            const opcua::UserTokenPolicy& login = endpoint.logins[position];
            WriteTrace(Format("  User token policy %d: %s\n", position, NameOf(login.type)));
            if (static_cast<int>(login.type) != static_cast<int>(method) || !opcua::IsSupported(login))
                continue;
            if (!choice.login || opcua::ProtectsPassword(login) || !opcua::ProtectsPassword(*choice.login))
                choice = {&endpoint, &login};
        }
    }
    return choice;
}

std::optional<QByteArray> ReadIdentityFile(const char* name)
{
    const QString path = JoinPath(GetProgramFolders().work, name);
    const std::optional<QByteArray> content = ReadWholeFile(path);
    if (!content)
        WriteTrace(path, "Loading certificate failed");
    return content;
}

void NoteFailure(opcua::StatusCode status)
{
    SetLastDeviceError(Format("%s (%s)", text::CannotConnectToOpcServer, opcua::StatusText(status)));
}

} // namespace

std::optional<opcua::SessionOptions> ChooseEndpoint(const OPCUAServerAccess& access)
{
    opcua::StatusCode status = opcua::Good;
    const QString url = access.serverUrl.trimmed(); // one that was copied may bring a blank along
    const std::vector<opcua::Endpoint> endpoints = opcua::FetchEndpoints(url, ServerLimit, status);
    if (!opcua::IsGood(status)) {
        NoteFailure(status);
        return std::nullopt;
    }
    const Choice choice = ChooseLogin(endpoints, access.loginMethod);
    if (!choice.login) {
        SetLastDeviceError("The server offers no open channel with this login method.");
        return std::nullopt;
    }
    opcua::Login login{*choice.login, access.userName, access.password};
    if (access.loginMethod == OPCUALoginMethod::Certificate) {
        const std::optional<QByteArray> certificate = ReadIdentityFile(CertificateFile);
        const std::optional<QByteArray> key = certificate ? ReadIdentityFile(KeyFile) : std::nullopt;
        if (!key) {
            SetLastDeviceError("The files of the client's certificate cannot be read.");
            return std::nullopt;
        }
        login.certificate = *certificate;
        login.key = *key;
        login.passPhrase = Startup()->opcUaKeyPassPhrase.toUtf8();
    }
    return opcua::SessionOptions{.url = url,
                                 .login = login,
                                 .serverCertificate = choice.endpoint->certificate,
                                 .limit = ServerLimit,
                                 .reconnectInterval = std::chrono::seconds(std::max(access.reconnectInterval, 1)),
                                 .applicationUri = "uri:ZELK",
                                 .productUri = "urn:Vostrel:ZELK9OPCUA",
                                 .applicationName = "ZELK Client"};
}

std::shared_ptr<opcua::Session> ConnectToServer(const opcua::SessionOptions& options)
{
    const auto session = std::make_shared<opcua::Session>(options);
    const opcua::StatusCode status = session->WaitForFirstConnect();
    if (opcua::IsGood(status))
        return session;
    NoteFailure(status);
    return nullptr;
}

std::shared_ptr<opcua::Session> ConnectToServer(const OPCUAServerAccess& access)
{
    const std::optional<opcua::SessionOptions> options = ChooseEndpoint(access);
    return options ? ConnectToServer(*options) : nullptr;
}
