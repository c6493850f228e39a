#pragma once

// What a server offers, and how a user proves himself to it. Any thread.

#include "drivers/opc_ua/client/services.h"

namespace opcua {

enum class SecurityMode : std::uint32_t {
    Invalid = 0,
    None = 1,
    Sign = 2,
    SignAndEncrypt = 3
};

enum class TokenType : std::uint32_t {
    Anonymous = 0,
    UserName = 1,
    Certificate = 2
};

/// One way to log in.
struct UserTokenPolicy {
    QString id;
    TokenType type = TokenType::Anonymous;
    QString securityPolicy; ///< A URI; empty for that of the endpoint.
};

struct Endpoint {
    QString url;
    QByteArray certificate; ///< DER.
    SecurityMode mode = SecurityMode::Invalid;
    QString securityPolicy;
    std::vector<UserTokenPolicy> logins;

    /// Neither signed nor encrypted, which is the only kind of channel that the client has.
    bool IsOpen() const;
};

Request MakeEndpointsRequest(const QString& url);
std::vector<Endpoint> EndpointResults(const Reply& reply);

struct Login {
    UserTokenPolicy policy;
    QString userName = {};
    QString password = {};
    QByteArray certificate = {}; ///< DER.
    QByteArray key = {};         ///< The text of a PEM file.
    QByteArray passPhrase = {};
};

/// Whether the policy keeps the password from being read on the way.
bool ProtectsPassword(const UserTokenPolicy& policy);
/// False for a policy with methods that are not known here.
bool IsSupported(const UserTokenPolicy& policy);

/// The last two parameters of the activation: the user's token and its signature. Nothing when the keys do not serve.
std::optional<QByteArray> EncodeLogin(const Login& login, QByteArrayView serverCertificate,
                                      const QByteArray& serverNonce);

} // namespace opcua
