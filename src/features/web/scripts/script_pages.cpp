#include "features/web/scripts/script_pages.h"

#include <QStringList>

namespace {

constexpr QStringView BlockStart = u"<%";
constexpr QStringView BlockEnd = u"%>";
constexpr char Write[] = "Response.Write ";

QString ConvertBlock(QStringView block)
{
    while (!block.isEmpty() && block.front().isSpace())
        block = block.sliced(1);
    return (block.startsWith(u'=') ? Write + block.sliced(1).toString() : block.toString()) + "\r\n";
}

} // namespace

QString ConvertTextToWriteLines(const QString& text)
{
    QStringList pieces = QString(text).replace(u'"', "\"\"").split(u'\n');
    const QString last = pieces.takeLast();
    QString lines;
    for (const QString& piece : pieces)
        lines += Write + (u'"' + piece) + "\" & vbCrLf\r\n";
    return last.isEmpty() ? lines : lines + Write + u'"' + last + "\"\r\n";
}

bool ConvertAspToScript(const QString& page, QString& script)
{
    const QString text = QString(page).replace("\r\n", "\n");
    qsizetype done = 0;
    for (qsizetype start = 0; (start = text.indexOf(BlockStart, done)) >= 0;) {
        script += ConvertTextToWriteLines(text.sliced(done, start - done));
        start += BlockStart.size();
        const qsizetype end = text.indexOf(BlockEnd, start);
        if (end < 0)
            return false;
        script += ConvertBlock(QStringView(text).sliced(start, end - start));
        done = end + BlockEnd.size();
    }
    script += ConvertTextToWriteLines(text.sliced(done));
    return true;
}

bool IsUtf8Page(const QByteArray& page)
{
    const bool isAscii = std::ranges::all_of(page, [](char byte) { return static_cast<signed char>(byte) >= 0; });
    return isAscii ? page.toLower().contains("utf-8") : page.isValidUtf8();
}
