#include "engine/devices/mail/email_address.h"

#include <algorithm>
#include <optional>

namespace {

bool IsPrintable(QChar character)
{
    return character >= u'!' && character <= u'~';
}

bool IsPlain(QChar character)
{
    return IsPrintable(character) && !QStringView(u"()<>@,;:\\\"[]").contains(character);
}

/// The position behind the quoted string that opens at `start`.
std::optional<qsizetype> SkipQuoted(QStringView text, qsizetype start)
{
    for (qsizetype i = start + 1; i < text.size(); ++i) {
        if (text[i] == u'"')
            return i + 1;
        const bool escaped = text[i] == u'\\' && i + 1 < text.size();
        if (escaped)
            ++i;
        if (!IsPrintable(text[i]) && !(escaped && text[i] == u' '))
            break;
    }
    return std::nullopt;
}

std::optional<qsizetype> LocalPartLength(QStringView address)
{
    qsizetype i = 0;
    while (i < address.size() && address[i] != u'@') {
        const bool opensQuote = address[i] == u'"' && (i == 0 || address[i - 1] == u'.' || address[i - 1] == u'"');
        if (opensQuote) {
            const auto end = SkipQuoted(address, i);
            if (!end)
                return std::nullopt;
            i = *end;
        } else if (!IsPlain(address[i++])) {
            return std::nullopt;
        }
    }
    return i;
}

bool IsValidDomain(QStringView domain)
{
    return std::ranges::all_of(domain, IsPlain) && domain.indexOf(u'.') > 0 && !domain.contains(u"..");
}

} // namespace

bool IsValidEmailAddress(QStringView address)
{
    const qsizetype length = LocalPartLength(address).value_or(0);
    if (length == 0 || address[length - 1] == u'.')
        return false;
    return length == address.size() || IsValidDomain(address.sliced(length + 1));
}
