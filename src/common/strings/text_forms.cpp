#include "common/strings/text_forms.h"

#include "common/numbers/number_text.h"

#include <algorithm>

QString FormatDriveLetters(std::uint32_t mask)
{
    QString letters;
    for (char letter = 'A'; letter <= 'Z'; ++letter, mask >>= 1) {
        if ((mask & 1) != 0)
            letters += letter;
    }
    return letters;
}

int ParseFirstNumberMinusOne(QStringView text)
{
    const auto digit =
        std::ranges::find_if(text, [](QChar character) { return character >= u'0' && character <= u'9'; });
    return digit == text.end() ? 0 : ParseFirstInt(QStringView(digit, text.end())) - 1;
}
