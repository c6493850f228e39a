#include "features/web/scripts/cookies.h"

#include "features/vbscript/values/dates.h"
#include "platform/code_page.h"

#include <QLocale>

namespace {

constexpr qsizetype LongestCookie = 2047;

using Entry = std::pair<QString, QString>;

QString Join(const NamedTexts& texts, QChar separator)
{
    QStringList items;
    for (const auto& [name, text] : texts.Entries())
        items += text.isEmpty() ? name : name + u'=' + text;
    return items.join(separator);
}

} // namespace

void NamedTexts::Set(const QString& name, const QString& text)
{
    if (const auto found = std::ranges::find(m_entries, name, &Entry::first); found != m_entries.end())
        found->second = text;
    else
        m_entries.emplace_back(name, text);
}

void NamedTexts::Remove(const QString& name)
{
    std::erase_if(m_entries, [&](const Entry& entry) { return entry.first == name; });
}

std::optional<QString> NamedTexts::Find(const QString& name) const
{
    const auto found = std::ranges::find(m_entries, name, &Entry::first);
    return found == m_entries.end() ? std::nullopt : std::optional(found->second);
}

bool CCookie::IsEmpty() const
{
    return value.isEmpty() && std::ranges::all_of(subValues.Entries(), &QString::isEmpty, &Entry::second);
}

QString CCookie::FormatCookie() const
{
    const QString text = name + u'=' + (HasKeys() ? Join(subValues, u'&') : value);
    return attributes.Entries().empty() ? text : text + "; " + Join(attributes, u';');
}

CCookie& CCookieCollection::FindOrAdd(const QString& name)
{
    const auto found = std::ranges::find(cookies, name, &CCookie::name);
    return found != cookies.end() ? *found : cookies.emplace_back(CCookie{name});
}

QByteArray CCookieCollection::GetCookieHeaders() const
{
    QByteArray lines;
    for (CCookie cookie : cookies) {
        if (cookie.IsEmpty()) {
            cookie.SetVersion();
            cookie.attributes.Set("max-age", "0");
        }
        if (const QByteArray text = ToCodePage(cookie.FormatCookie());
            !cookie.name.isEmpty() && text.size() <= LongestCookie)
            lines += "Set-Cookie: " + text + "\r\n";
    }
    return lines;
}

QString FormatCookieDate(double days)
{
    return QLocale::c().toString(vbs::SplitDate(vbs::CheckedDate(days)), "ddd, dd-MMM-yyyy HH:mm:ss 'GMT'");
}
