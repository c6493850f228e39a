#include "engine/settings/login/ldap_connection.h"

#include "common/busy.h"
#include "common/format.h"

#include <QRegularExpression>

#include <ldap.h>

#include <vector>

namespace {

constexpr timeval ConnectLimit{5, 0};
constexpr timeval AnswerLimit{10, 0};
constexpr int FirstLibraryError = 0x50;

QString UriOf(const QString& host, int port, bool ssl)
{
    // The library would take a list of addresses, or one with parameters.
    if (!QRegularExpression(R"(\A[\w.:-]+\z)").match(host).hasMatch())
        return {};
    const int usualPort = ssl ? LDAPS_PORT : LDAP_PORT;
    return Format(host.contains(u':') ? "%s://[%s]:%d" : "%s://%s:%d", ssl ? "ldaps" : "ldap", host,
                  port > 0 ? port : usualPort);
}

/// Trusts the authorities of the system's configuration, but verifies whatever that says about verifying.
bool DemandCertificate(LDAP* handle)
{
    for (const int option : {LDAP_OPT_X_TLS_CACERTFILE, LDAP_OPT_X_TLS_CACERTDIR}) {
        char* path = nullptr;
        if (ldap_get_option(nullptr, option, &path) == LDAP_OPT_SUCCESS && path)
            ldap_set_option(handle, option, path);
        ldap_memfree(path);
    }
    const int demand = LDAP_OPT_X_TLS_HARD;
    const int asServer = 0;
    return ldap_set_option(handle, LDAP_OPT_X_TLS_REQUIRE_CERT, &demand) == LDAP_OPT_SUCCESS &&
           ldap_set_option(handle, LDAP_OPT_X_TLS_NEWCTX, &asServer) == LDAP_OPT_SUCCESS;
}

QString ToText(const berval& value)
{
    return QString::fromUtf8(value.bv_val, static_cast<qsizetype>(value.bv_len));
}

LdapEntry ReadEntry(LDAP* handle, LDAPMessage* message, const QStringList& attributes)
{
    LdapEntry entry;
    char* name = ldap_get_dn(handle, message);
    entry.distinguishedName = QString::fromUtf8(name);
    ldap_memfree(name);
    for (const QString& attribute : attributes) {
        berval** values = ldap_get_values_len(handle, message, attribute.toUtf8().constData());
        for (berval** value = values; value && *value; ++value)
            entry.values[attribute.toLower()] += ToText(**value);
        ldap_value_free_len(values);
    }
    return entry;
}

QString EscapeAsHex(const QString& value, QStringView special)
{
    QString escaped;
    for (const QChar character : value) {
        const bool plain = character >= u' ' && !special.contains(character);
        escaped += plain ? QString(character) : Format("\\%02x", int{character.unicode()});
    }
    return escaped;
}

/// The library waits for the server, and for a name server before.
template <class Request>
LdapStatus Ask(Request request)
{
    LdapStatus status;
    DoLongWork("Asking login server...", BusyFlag::NoCancel, [&](const WorkReport&) { status.code = request(); });
    return status;
}

} // namespace

bool LdapStatus::IsInvalidCredentials() const
{
    return code == LDAP_INVALID_CREDENTIALS;
}

unsigned LdapStatus::Number() const
{
    return static_cast<unsigned>(code < 0 ? FirstLibraryError - code : code);
}

QString LdapStatus::Description() const
{
    return QString::fromUtf8(ldap_err2string(code));
}

LdapConnection::LdapConnection(const QString& host, int port, Security security) : m_security(security)
{
    const QString uri = UriOf(host.trimmed(), port, security == Security::Ssl);
    if (uri.isEmpty() || ldap_initialize(&m_handle, uri.toUtf8().constData()) != LDAP_SUCCESS)
        return;
    const int version = LDAP_VERSION3;
    ldap_set_option(m_handle, LDAP_OPT_PROTOCOL_VERSION, &version);
    ldap_set_option(m_handle, LDAP_OPT_REFERRALS, LDAP_OPT_OFF);
    ldap_set_option(m_handle, LDAP_OPT_RESTART, LDAP_OPT_ON);
    ldap_set_option(m_handle, LDAP_OPT_NETWORK_TIMEOUT, &ConnectLimit);
    ldap_set_option(m_handle, LDAP_OPT_TIMEOUT, &AnswerLimit);
}

LdapConnection::~LdapConnection()
{
    if (m_handle)
        ldap_unbind_ext_s(m_handle, nullptr, nullptr);
}

LdapStatus LdapConnection::Connect()
{
    if (m_security != Security::None && !DemandCertificate(m_handle))
        return {LDAP_CONNECT_ERROR};
    return Ask([this] {
        return m_security == Security::StartTls ? ldap_start_tls_s(m_handle, nullptr, nullptr) : ldap_connect(m_handle);
    });
}

LdapStatus LdapConnection::Bind(const QString& name, const QString& password)
{
    QByteArray secret = password.toUtf8();
    berval credentials{static_cast<ber_len_t>(secret.size()), secret.data()};
    return Ask([&] {
        return ldap_sasl_bind_s(m_handle, name.toUtf8().constData(), LDAP_SASL_SIMPLE, &credentials, nullptr, nullptr,
                                nullptr);
    });
}

LdapStatus LdapConnection::Search(const QString& base, Scope scope, const QString& filter,
                                  const QStringList& attributes, QList<LdapEntry>& found)
{
    QByteArrayList names = attributes.join(u',').toUtf8().split(',');
    std::vector<char*> wanted;
    for (QByteArray& name : names)
        wanted.push_back(name.data());
    wanted.push_back(nullptr);

    timeval limit = AnswerLimit;
    LDAPMessage* answer = nullptr;
    const LdapStatus status = Ask([&] {
        return ldap_search_ext_s(
            m_handle, base.toUtf8().constData(), scope == Scope::Entry ? LDAP_SCOPE_BASE : LDAP_SCOPE_SUBTREE,
            filter.toUtf8().constData(), wanted.data(), 0, nullptr, nullptr, &limit, LDAP_NO_LIMIT, &answer);
    });
    found.clear();
    for (LDAPMessage* entry = status.IsOk() ? ldap_first_entry(m_handle, answer) : nullptr; entry;
         entry = ldap_next_entry(m_handle, entry))
        found += ReadEntry(m_handle, entry, attributes);
    ldap_msgfree(answer);
    return status;
}

QString EscapeLdapFilterValue(const QString& value)
{
    return EscapeAsHex(value, u"*()\\");
}

QString EscapeLdapNameValue(const QString& value)
{
    return EscapeAsHex(value, u"\"+,;<>=#\\ ");
}

QString FirstLdapNameValue(const QString& distinguishedName)
{
    LDAPDN parsed = nullptr;
    const bool isName =
        ldap_str2dn(distinguishedName.toUtf8().constData(), &parsed, LDAP_DN_FORMAT_LDAPV3) == LDAP_SUCCESS && parsed &&
        parsed[0] && parsed[0][0];
    const QString value = isName ? ToText(parsed[0][0]->la_value) : distinguishedName;
    ldap_dnfree(parsed);
    return value;
}
