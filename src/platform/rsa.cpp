#include "platform/rsa.h"

#include <algorithm>
#include <memory>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace platform {
namespace {

template <auto Free>
struct Freed {
    template <class T>
    void operator()(T* object) const
    {
        Free(object);
    }
};

using Certificate = std::unique_ptr<X509, Freed<X509_free>>;
using Key = std::unique_ptr<EVP_PKEY, Freed<EVP_PKEY_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Freed<EVP_PKEY_CTX_free>>;
using DigestContext = std::unique_ptr<EVP_MD_CTX, Freed<EVP_MD_CTX_free>>;
using Memory = std::unique_ptr<BIO, Freed<BIO_free>>;

const unsigned char* Octets(QByteArrayView bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

unsigned char* Octets(QByteArray& bytes)
{
    return reinterpret_cast<unsigned char*>(bytes.data());
}

/// The bytes of a block that the padding takes.
int Overhead(RsaPadding padding)
{
    constexpr int Pkcs1Overhead = 11;
    constexpr int OaepSha1Overhead = 42;
    constexpr int OaepSha256Overhead = 66;
    if (padding == RsaPadding::Pkcs1)
        return Pkcs1Overhead;
    return padding == RsaPadding::OaepSha1 ? OaepSha1Overhead : OaepSha256Overhead;
}

bool SetPadding(EVP_PKEY_CTX* context, RsaPadding padding)
{
    if (padding == RsaPadding::Pkcs1)
        return EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING) > 0;
    const EVP_MD* digest = padding == RsaPadding::OaepSha1 ? EVP_sha1() : EVP_sha256();
    return EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_OAEP_PADDING) > 0 &&
           EVP_PKEY_CTX_set_rsa_oaep_md(context, digest) > 0 && EVP_PKEY_CTX_set_rsa_mgf1_md(context, digest) > 0;
}

} // namespace

QByteArray FirstCertificate(QByteArrayView chain)
{
    const unsigned char* end = Octets(chain);
    const Certificate certificate(d2i_X509(nullptr, &end, chain.size()));
    ERR_clear_error();
    return certificate ? chain.first(end - Octets(chain)).toByteArray() : QByteArray();
}

std::optional<QByteArray> RsaEncrypt(QByteArrayView certificate, QByteArrayView data, RsaPadding padding)
{
    const unsigned char* start = Octets(certificate);
    const Certificate owner(d2i_X509(nullptr, &start, certificate.size()));
    const Key key(owner ? X509_get_pubkey(owner.get()) : nullptr);
    const KeyContext context(key ? EVP_PKEY_CTX_new(key.get(), nullptr) : nullptr);
    if (!context || EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA || EVP_PKEY_encrypt_init(context.get()) <= 0 ||
        !SetPadding(context.get(), padding)) {
        ERR_clear_error();
        return std::nullopt;
    }
    const int blockSize = EVP_PKEY_get_size(key.get());
    const int room = blockSize - Overhead(padding);
    QByteArray encrypted;
    for (QByteArrayView rest = data; room > 0 && !rest.isEmpty();) {
        const QByteArrayView part = rest.first(std::min<qsizetype>(rest.size(), room));
        QByteArray block(blockSize, '\0');
        std::size_t length = block.size();
        if (EVP_PKEY_encrypt(context.get(), Octets(block), &length, Octets(part), part.size()) <= 0) {
            ERR_clear_error();
            return std::nullopt;
        }
        encrypted += block.first(static_cast<qsizetype>(length));
        rest = rest.sliced(part.size());
    }
    return room > 0 ? std::optional(encrypted) : std::nullopt;
}

std::optional<QByteArray> RsaSign(QByteArrayView key, const QByteArray& passPhrase, QByteArrayView data,
                                  RsaSignature signature)
{
    const Memory text(BIO_new_mem_buf(key.data(), static_cast<int>(key.size())));
    // Without a pass phrase the library would ask for one on the terminal.
    const Key owner(PEM_read_bio_PrivateKey(text.get(), nullptr, nullptr, const_cast<char*>(passPhrase.constData())));
    const DigestContext context(EVP_MD_CTX_new());
    const EVP_MD* digest = signature == RsaSignature::Pkcs1Sha1 ? EVP_sha1() : EVP_sha256();
    EVP_PKEY_CTX* options = nullptr;
    bool ready = owner && EVP_PKEY_get_base_id(owner.get()) == EVP_PKEY_RSA &&
                 EVP_DigestSignInit(context.get(), &options, digest, nullptr, owner.get()) > 0;
    if (ready && signature == RsaSignature::PssSha256)
        ready = EVP_PKEY_CTX_set_rsa_padding(options, RSA_PKCS1_PSS_PADDING) > 0 &&
                EVP_PKEY_CTX_set_rsa_pss_saltlen(options, RSA_PSS_SALTLEN_DIGEST) > 0;
    std::size_t length = 0;
    if (ready)
        ready = EVP_DigestSign(context.get(), nullptr, &length, Octets(data), data.size()) > 0;
    QByteArray result(static_cast<qsizetype>(length), '\0');
    ready = ready && EVP_DigestSign(context.get(), Octets(result), &length, Octets(data), data.size()) > 0;
    ERR_clear_error();
    return ready ? std::optional(result.first(static_cast<qsizetype>(length))) : std::nullopt;
}

} // namespace platform
