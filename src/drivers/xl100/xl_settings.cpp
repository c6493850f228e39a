#include "drivers/xl100/xl_settings.h"

#include "common/strings/hex_text.h"

namespace {

constexpr char LoginKey[] = "LOGIN:";
constexpr int ReservedLines = 4;

} // namespace

void XLDeviceInfo::Read(LocalLinesReader& lines)
{
    userName.clear();
    lines.SkipLine();
    if (!lines.TakeLine().contains(LoginKey))
        return;
    for (QString* text : {&userName, &secondText, &password})
        *text = UnscrambleFromHex(lines.TakeLine());
}

void XLDeviceInfo::Write(LocalLinesWriter& lines) const
{
    lines.TextLine("0,0,0,0");
    lines.TextLine(LoginKey);
    for (const QString& text : {userName, secondText, password})
        lines.Line("%s", ScrambleToHex(text));
    lines.EmptyLines(ReservedLines);
}
