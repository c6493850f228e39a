#include "engine/settings/users/passwords.h"

#include "platform/password_digest.h"

#include <QRandomGenerator>
#include <QStringList>

#include <array>

// The stored form is the prefix, then the iteration count, the salt and the digest, separated by '$'. No password can
// look like that, since '{' is not allowed in one.

namespace {

constexpr QLatin1String HashPrefix("{PBKDF2-SHA256}");
constexpr QChar FieldSeparator = u'$';
constexpr int Iterations = 200'000;
/// A damaged count must not stall the login.
constexpr int MaxIterations = 10'000'000;

QByteArray MakeSalt()
{
    std::array<quint32, 4> words = {};
    QRandomGenerator::system()->fillRange(words.data(), words.size());
    return {reinterpret_cast<const char*>(words.data()), sizeof words};
}

bool HashMatches(const QString& stored, const QString& typed)
{
    const QStringList fields = stored.mid(HashPrefix.size()).split(FieldSeparator);
    const int iterations = fields.value(0).toInt();
    const QByteArray salt = QByteArray::fromHex(fields.value(1).toLatin1());
    const QByteArray digest = QByteArray::fromHex(fields.value(2).toLatin1());
    return iterations > 0 && iterations <= MaxIterations && !salt.isEmpty() &&
           platform::SecretsEqual(platform::Pbkdf2Sha256(typed.toUtf8(), salt, iterations), digest);
}

} // namespace

QString HashPassword(const QString& password)
{
    if (password.isEmpty())
        return {};
    const QByteArray salt = MakeSalt();
    const QByteArray digest = platform::Pbkdf2Sha256(password.toUtf8(), salt, Iterations);
    return HashPrefix + QStringList{QString::number(Iterations), salt.toHex(), digest.toHex()}.join(FieldSeparator);
}

bool PasswordMatches(const QString& stored, const QString& typed)
{
    return IsPasswordHash(stored) ? HashMatches(stored, typed)
                                  : platform::SecretsEqual(stored.toUtf8(), typed.toUtf8());
}

QString HashHistoryPassword(const QString& password)
{
    return HashPassword(password.toCaseFolded());
}

bool HistoryPasswordMatches(const QString& stored, const QString& typed)
{
    return PasswordMatches(IsPasswordHash(stored) ? stored : stored.toCaseFolded(), typed.toCaseFolded());
}

bool IsPasswordHash(const QString& stored)
{
    return stored.startsWith(HashPrefix);
}
