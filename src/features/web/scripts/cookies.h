#pragma once

// The cookies that a script gives to the browser. One thread at a time.

#include <QStringList>

#include <deque>
#include <optional>
#include <vector>

/// Texts by name, in the order of their first setting.
class NamedTexts {
public:
    void Set(const QString& name, const QString& text);
    void Remove(const QString& name);
    std::optional<QString> Find(const QString& name) const;
    const std::vector<std::pair<QString, QString>>& Entries() const { return m_entries; }

private:
    std::vector<std::pair<QString, QString>> m_entries;
};

/// Has a plain value or sub-values, never both.
struct CCookie {
    QString name;
    QString value = {};
    NamedTexts subValues = {};
    NamedTexts attributes = {};

    bool HasKeys() const { return !subValues.Entries().empty(); }
    bool IsEmpty() const;
    void SetVersion() { attributes.Set("version", "1"); }
    QString FormatCookie() const;
};

struct CCookieCollection {
    std::deque<CCookie> cookies; ///< none is ever removed, so each keeps its address

    CCookie& FindOrAdd(const QString& name);
    /// A Set-Cookie line for each. An empty cookie is withdrawn; one without a name, or too long, is left out.
    QByteArray GetCookieHeaders() const;
};

/// For a script's date, which is taken to be in GMT.
QString FormatCookieDate(double days);
