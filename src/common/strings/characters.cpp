#include "common/strings/characters.h"

#include <algorithm>

bool IsValidNameText(QStringView name, QStringView extraAllowed)
{
    constexpr QStringView Allowed = u"öäüÖÄÜß_!?%&$§/()=+*~#-<>|@,;:\\ \".";
    return std::ranges::all_of(name, [&](QChar character) {
        return IsAsciiLetterOrDigit(character.unicode()) || Allowed.contains(character) ||
               extraAllowed.contains(character);
    });
}

void RemoveControlChars(QString& text)
{
    text.removeIf([](QChar character) { return character < QChar(' '); });
}

QString UpperCaseWithUmlauts(QString text)
{
    for (QChar& character : text) {
        if (IsAsciiLetter(character.unicode()) || QStringView(u"äöü").contains(character))
            character = character.toUpper();
    }
    return text;
}

QString BlankControlChars(QString text)
{
    for (qsizetype index = 0; index < text.size(); ++index) {
        if (text.at(index) < u' ')
            text[index] = u' ';
    }
    return text;
}
