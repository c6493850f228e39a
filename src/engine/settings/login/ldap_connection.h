#pragma once

#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>

struct ldap;

/// What the LDAP library answered.
struct LdapStatus {
    int code = 0;

    bool IsOk() const { return code == 0; }
    bool IsInvalidCredentials() const;
    /// As the protocol's documents number it: the library's own errors from 0x51 on.
    unsigned Number() const;
    QString Description() const;
};

struct LdapEntry {
    QString distinguishedName;
    QMap<QString, QStringList> values; ///< by attribute, in lower case
};

/// One conversation with a directory server, in version 3 and without referrals. Every call waits, for some seconds at
/// most, with the windows painted. One thread at a time.
class LdapConnection {
public:
    enum class Security {
        None,
        Ssl,
        StartTls
    };
    enum class Scope {
        Entry,
        Subtree
    };

    /// Port 0 is the usual one. Nothing is sent before Connect.
    LdapConnection(const QString& host, int port, Security security);
    LdapConnection(const LdapConnection&) = delete;
    LdapConnection& operator=(const LdapConnection&) = delete;
    ~LdapConnection();

    bool IsInitialised() const { return m_handle != nullptr; }
    /// A secured connection needs a certificate that is trusted and names the host.
    LdapStatus Connect();
    LdapStatus Bind(const QString& name, const QString& password);
    LdapStatus Search(const QString& base, Scope scope, const QString& filter, const QStringList& attributes,
                      QList<LdapEntry>& found);

private:
    ldap* m_handle = nullptr;
    Security m_security;
};

/// Makes any text a mere value in a search filter, or in a distinguished name.
QString EscapeLdapFilterValue(const QString& value);
QString EscapeLdapNameValue(const QString& value);

/// The value of a distinguished name's first component; the text itself when it is no such name.
QString FirstLdapNameValue(const QString& distinguishedName);
