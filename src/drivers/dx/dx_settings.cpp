#include "drivers/dx/dx_settings.h"

#include "common/strings/hex_text.h"

namespace {

constexpr QByteArrayView LoginKey = "LOGIN:";
/// No model has as many of anything.
constexpr int MostCounted = 1000;
// The older form has the login in lines of shifted characters.
constexpr int OldUserShift = 1;
constexpr int OldPasswordShift = 2;

QString Unshift(QByteArray line, int shift)
{
    for (char& character : line)
        character = static_cast<char>(character - shift++);
    return FromCodePage(line);
}

void Limit(int& count)
{
    count = std::clamp(count, 0, MostCounted);
}

} // namespace

void DXSettingsInfo::Read(LocalLinesReader& lines)
{
    lines.TakeNumbers(mathCount, extChannelCount);
    Limit(mathCount);
    Limit(extChannelCount);
    if (const QByteArray login = lines.TakeLine(); login.contains(LoginKey)) {
        for (QString* text : {&userName, &userId, &password})
            *text = UnscrambleFromHex(lines.TakeLine());
    } else {
        userName = Unshift(login, OldUserShift);
        password = Unshift(lines.TakeLine(), OldPasswordShift);
    }
    if (lines.Peek() >= '0' && lines.Peek() <= '9') {
        int count = 0;
        unsigned optionBits = 0;
        lines.TakeNumbers(count, optionBits);
        options = Flags<DXOption>::FromRaw(optionBits);
        const QList<QByteArray> uses = lines.TakeLine().split(';');
        for (int input = 0; input < std::min({count, commInputCount, static_cast<int>(uses.size())}); ++input)
            commInputUse[input] = static_cast<CommInputUse>(std::clamp(LeadingInt(uses[input]), 0, 2));
    } else {
        lines.SkipLine();
    }
    lines.SkipLines(2);
    if (IsCX(model)) {
        lines.TakeNumbers(loopCount, extLoopCount);
        Limit(loopCount);
        Limit(extLoopCount);
    }
}

void DXSettingsInfo::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,%d,0,0,0", mathCount, extChannelCount);
    lines.Line("%s", LoginKey);
    for (const QString& text : {userName, userId, password})
        lines.Line("%s", ScrambleToHex(text));
    lines.Line("%d,%d,0,0,0", commInputCount, options.Raw());
    QString uses;
    for (int input = 0; input < commInputCount; ++input)
        uses += Format("%d;", commInputUse[input]);
    lines.TextLine(uses);
    lines.EmptyLines(2);
    if (IsCX(model))
        lines.Line("%d,%d,0,0,0", loopCount, extLoopCount);
}
