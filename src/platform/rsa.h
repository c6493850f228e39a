#pragma once

// RSA with the keys of certificates, for protocols that encrypt and sign by themselves. Any thread.

#include <QByteArray>
#include <QByteArrayView>

#include <optional>

namespace platform {

enum class RsaPadding {
    Pkcs1,
    OaepSha1,
    OaepSha256
};

enum class RsaSignature {
    Pkcs1Sha1,
    Pkcs1Sha256,
    PssSha256
};

/// The first of the DER certificates that follow one another; empty when there is none.
QByteArray FirstCertificate(QByteArrayView chain);

/// Encrypts for the owner of the certificate, in as many blocks as the data need. Nothing for a useless certificate.
std::optional<QByteArray> RsaEncrypt(QByteArrayView certificate, QByteArrayView data, RsaPadding padding);
/// `key` is the text of a PEM file. Nothing for a useless key or a wrong pass phrase.
std::optional<QByteArray> RsaSign(QByteArrayView key, const QByteArray& passPhrase, QByteArrayView data,
                                  RsaSignature signature);

} // namespace platform
