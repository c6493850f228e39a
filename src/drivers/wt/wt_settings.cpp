#include "drivers/wt/wt_settings.h"

#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "drivers/wt/wt_models.h"

namespace {

constexpr int FormatVersion = 2;
constexpr int HighestOrder = 500;

} // namespace

void WTSettings::Read(LocalLinesReader& lines)
{
    int version = 0;
    lines.TakeNumbers(harmonics, harmonicOrder, remoteLockout, version);
    if (harmonicOrder == 0)
        harmonicOrder = WTSettingsInfo().harmonicOrder;
    harmonicOrder = std::clamp(harmonicOrder, 1, HighestOrder);
    if (lines.AtEnd())
        return;
    user = UnscrambleFromHex(lines.TakeLine());
    password = UnscrambleFromHex(lines.TakeLine());
    if (version >= 1)
        usbId = FromStoredText(lines.TakeLine());
    if (version >= FormatVersion)
        lines.TakeNumbers(listItems);
    listItems = std::clamp(listItems, 1, WTListItems);
}

void WTSettings::Write(LocalLinesWriter& lines) const
{
    lines.Raw(FormatBytes("%d,%d,%d,%d,0\n", harmonics, harmonicOrder, remoteLockout, FormatVersion));
    lines.Line("%s", ScrambleToHex(user));
    lines.Line("%s", ScrambleToHex(password));
    lines.TextLine(usbId);
    lines.Line("%d,0,0,0,0,0", listItems);
    lines.EmptyLines(2);
}
