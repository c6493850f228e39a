#include "common/numbers/stored_number.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"

QString StoredNumber(double value, const char* pattern)
{
    const QString text = Format(pattern, value);
    return LeadingDouble(text) == value ? text : Format("%.17g", value);
}

QString StoredNumber(float value, const char* pattern)
{
    const QString text = Format(pattern, value);
    return static_cast<float>(LeadingDouble(text)) == value ? text : Format("%.9g", value);
}
