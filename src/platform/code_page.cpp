#include "platform/code_page.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include <iconv.h>

namespace {

using CharacterTable = std::array<char16_t, 256>;

/// Asks iconv once for every byte. The five bytes that the code page leaves open keep their own number.
CharacterTable LoadCharacters()
{
    const iconv_t codec = iconv_open("UTF-16LE", "CP1252");
    if (codec == reinterpret_cast<iconv_t>(-1))
        throw std::runtime_error("iconv lacks code page 1252");
    CharacterTable table{};
    for (std::size_t code = 0; code < table.size(); ++code) {
        char byte = static_cast<char>(code);
        std::array<unsigned char, 2> unit{};
        char* in = &byte;
        char* out = reinterpret_cast<char*>(unit.data());
        std::size_t inLeft = 1;
        std::size_t outLeft = unit.size();
        const bool known = iconv(codec, &in, &inLeft, &out, &outLeft) == 0;
        table[code] = static_cast<char16_t>(known ? unit[0] | unit[1] << 8 : code);
    }
    iconv_close(codec);
    return table;
}

const CharacterTable& Characters()
{
    static const CharacterTable table = LoadCharacters();
    return table;
}

char Encode(const CharacterTable& table, char16_t character)
{
    if (character < table.size() && table[character] == character)
        return static_cast<char>(character);
    const auto found = std::ranges::find(table, character);
    return found == table.end() ? '?' : static_cast<char>(found - table.begin());
}

} // namespace

QByteArray ToCodePage(QStringView text)
{
    const CharacterTable& table = Characters();
    QByteArray bytes(text.size(), Qt::Uninitialized);
    std::transform(text.begin(), text.end(), bytes.data(), [&](QChar c) { return Encode(table, c.unicode()); });
    return bytes;
}

QString FromCodePage(QByteArrayView bytes)
{
    const CharacterTable& table = Characters();
    QString text(bytes.size(), Qt::Uninitialized);
    std::transform(bytes.begin(), bytes.end(), text.data(),
                   [&](char byte) { return QChar(table[static_cast<unsigned char>(byte)]); });
    return text;
}
