#include "drivers/opc_ua/client/login.h"

#include "platform/rsa.h"

#include <algorithm>

using platform::RsaPadding;
using platform::RsaSignature;

namespace opcua {
namespace {

constexpr char PolicyStart[] = "http://opcfoundation.org/UA/SecurityPolicy#";
constexpr char PolicyNone[] = "None";

constexpr char RsaOaep[] = "http://www.w3.org/2001/04/xmlenc#rsa-oaep";
constexpr char RsaSha1[] = "http://www.w3.org/2000/09/xmldsig#rsa-sha1";
constexpr char RsaSha256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";

struct TokenMethods {
    const char* policy;
    RsaPadding padding;
    const char* encryption;
    RsaSignature signature;
    const char* signing;
};

constexpr TokenMethods Methods[] = {
    {"Basic128Rsa15", RsaPadding::Pkcs1, "http://www.w3.org/2001/04/xmlenc#rsa-1_5", RsaSignature::Pkcs1Sha1, RsaSha1},
    {"Basic256", RsaPadding::OaepSha1, RsaOaep, RsaSignature::Pkcs1Sha1, RsaSha1},
    {"Basic256Sha256", RsaPadding::OaepSha1, RsaOaep, RsaSignature::Pkcs1Sha256, RsaSha256},
    {"Aes128_Sha256_RsaOaep", RsaPadding::OaepSha1, RsaOaep, RsaSignature::Pkcs1Sha256, RsaSha256},
    {"Aes256_Sha256_RsaPss", RsaPadding::OaepSha256, "http://opcfoundation.org/UA/security/rsa-oaep-sha2-256",
     RsaSignature::PssSha256, "http://opcfoundation.org/UA/security/rsa-pss-sha2-256"},
};

QString PolicyName(const QString& uri)
{
    return uri.startsWith(PolicyStart) ? uri.sliced(sizeof PolicyStart - 1) : QString();
}

const TokenMethods* MethodsOf(const UserTokenPolicy& policy)
{
    const QString name = PolicyName(policy.securityPolicy);
    const auto* found = std::ranges::find_if(Methods, [&](const TokenMethods& known) { return name == known.policy; });
    return found == std::end(Methods) ? nullptr : found;
}

void PutSignature(Encoder& encoder, const QString& algorithm = {}, const QByteArray& signature = {})
{
    encoder.PutString(algorithm);
    encoder.PutByteString(signature);
}

bool PutUserName(Encoder& encoder, const Login& login, QByteArrayView serverCertificate, const QByteArray& serverNonce)
{
    const NodeId Token{0, 324u};
    const TokenMethods* methods = MethodsOf(login.policy);
    QByteArray password = login.password.toUtf8();
    if (methods) {
        Encoder secret;
        secret.Put(static_cast<std::uint32_t>(password.size() + serverNonce.size()));
        secret.PutBytes(password);
        secret.PutBytes(serverNonce);
        const auto encrypted = platform::RsaEncrypt(serverCertificate, secret.Bytes(), methods->padding);
        if (!encrypted)
            return false;
        password = *encrypted;
    }
    Encoder token;
    token.PutString(login.policy.id);
    token.PutString(login.userName);
    token.PutByteString(password);
    token.PutString(methods ? methods->encryption : QString());
    encoder.PutObject(Token, token.Bytes());
    PutSignature(encoder);
    return true;
}

bool PutCertificate(Encoder& encoder, const Login& login, QByteArrayView serverCertificate,
                    const QByteArray& serverNonce)
{
    const NodeId Token{0, 327u};
    Encoder token;
    token.PutString(login.policy.id);
    token.PutByteString(login.certificate);
    encoder.PutObject(Token, token.Bytes());
    const TokenMethods* methods = MethodsOf(login.policy);
    if (!methods) {
        PutSignature(encoder);
        return true;
    }
    const QByteArray signedBytes = platform::FirstCertificate(serverCertificate) + serverNonce;
    const auto signature = platform::RsaSign(login.key, login.passPhrase, signedBytes, methods->signature);
    if (signature)
        PutSignature(encoder, methods->signing, *signature);
    return signature.has_value();
}

} // namespace

bool Endpoint::IsOpen() const
{
    return mode == SecurityMode::None && PolicyName(securityPolicy) == PolicyNone;
}

Request MakeEndpointsRequest(const QString& url)
{
    Encoder encoder;
    encoder.PutString(url);
    encoder.Put<std::uint32_t>(0); // any language
    encoder.Put<std::uint32_t>(0); // any transport
    return {Service::GetEndpoints, encoder.Bytes()};
}

std::vector<Endpoint> EndpointResults(const Reply& reply)
{
    std::vector<Endpoint> endpoints;
    Decoder decoder = reply.Parameters();
    for (int left = IsGood(reply.status) ? decoder.GetCount() : 0; left > 0 && decoder.IsOk(); --left) {
        Endpoint endpoint;
        endpoint.url = decoder.GetString();
        decoder.SkipAll(ValueType::String, 2); // the server's URIs
        decoder.GetLocalizedText();
        decoder.Get<std::uint32_t>();
        decoder.SkipAll(ValueType::String, 2);
        decoder.SkipAll(ValueType::String, decoder.GetCount(sizeof(std::int32_t)));
        endpoint.certificate = decoder.GetByteString();
        endpoint.mode = decoder.Get<SecurityMode>();
        endpoint.securityPolicy = decoder.GetString();
        for (int logins = decoder.GetCount(); logins > 0 && decoder.IsOk(); --logins) {
            UserTokenPolicy policy;
            policy.id = decoder.GetString();
            policy.type = decoder.Get<TokenType>();
            decoder.SkipAll(ValueType::String, 2); // of a token's issuer
            policy.securityPolicy = decoder.GetString();
            endpoint.logins.push_back(std::move(policy));
        }
        decoder.SkipOne(ValueType::String);
        decoder.Get<std::uint8_t>();
        if (decoder.IsOk())
            endpoints.push_back(std::move(endpoint));
    }
    return endpoints;
}

bool ProtectsPassword(const UserTokenPolicy& policy)
{
    return MethodsOf(policy) != nullptr;
}

bool IsSupported(const UserTokenPolicy& policy)
{
    return policy.type == TokenType::Anonymous || policy.securityPolicy.isEmpty() ||
           PolicyName(policy.securityPolicy) == PolicyNone || MethodsOf(policy);
}

std::optional<QByteArray> EncodeLogin(const Login& login, QByteArrayView serverCertificate,
                                      const QByteArray& serverNonce)
{
    Encoder encoder;
    if (login.policy.type == TokenType::UserName) {
        if (!PutUserName(encoder, login, serverCertificate, serverNonce))
            return std::nullopt;
    } else if (login.policy.type == TokenType::Certificate) {
        if (!PutCertificate(encoder, login, serverCertificate, serverNonce))
            return std::nullopt;
    } else {
        const NodeId Token{0, 321u};
        Encoder token;
        token.PutString(login.policy.id);
        encoder.PutObject(Token, token.Bytes());
        PutSignature(encoder);
    }
    return encoder.Bytes();
}

} // namespace opcua
