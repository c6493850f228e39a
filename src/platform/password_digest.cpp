#include "platform/password_digest.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/sha.h>

#include <stdexcept>

namespace platform {

QByteArray Pbkdf2Sha256(QByteArrayView password, QByteArrayView salt, int iterations)
{
    QByteArray digest(SHA256_DIGEST_LENGTH, '\0');
    if (PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                          reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()),
                          iterations, EVP_sha256(), SHA256_DIGEST_LENGTH,
                          reinterpret_cast<unsigned char*>(digest.data())) != 1)
        throw std::runtime_error("PBKDF2 failed");
    return digest;
}

bool SecretsEqual(QByteArrayView first, QByteArrayView second)
{
    return first.size() == second.size() && CRYPTO_memcmp(first.data(), second.data(), first.size()) == 0;
}

} // namespace platform
