#include "make-manual/pdf_navigation.h"

#include <QRegularExpression>

#include <map>
#include <optional>

namespace {

QByteArray Reference(int object)
{
    return QByteArray::number(object) + " 0 R";
}

/// UTF-16, which holds any letter.
QByteArray PdfText(const QString& text)
{
    QByteArray units = "<FEFF";
    for (const QChar letter : text)
        units += QByteArray::number(letter.unicode(), 16).rightJustified(4, '0');
    return units + ">";
}

QByteArray Place(const PdfHeading& heading, const QList<int>& pages)
{
    return "[" + Reference(pages.value(heading.page)) + " /XYZ 0 " + QByteArray::number(heading.top, 'f', 1) + " null]";
}

/// The objects that an update appends, and the table that says where they lie.
class PdfUpdate {
public:
    explicit PdfUpdate(QByteArray file) : m_file(std::move(file)) {}

    void Add(int object, const QByteArray& content)
    {
        m_offsets[object] = m_file.size();
        m_file += QByteArray::number(object) + " 0 obj\n" + content + "\nendobj\n";
    }

    QByteArray Finish(int root, int objects, const QByteArray& previousTable)
    {
        const qsizetype table = m_file.size();
        m_file += "xref\n";
        for (const auto& [object, offset] : m_offsets) {
            m_file += QByteArray::number(object) + " 1\n" + QByteArray::number(offset).rightJustified(10, '0') +
                      " 00000 n \n";
        }
        m_file += "trailer\n<< /Size " + QByteArray::number(objects) + " /Root " + Reference(root) + " /Prev " +
                  previousTable + " >>\nstartxref\n" + QByteArray::number(table) + "\n%%EOF\n";
        return m_file;
    }

private:
    QByteArray m_file;
    std::map<int, qsizetype> m_offsets;
};

/// The position of the heading that holds this one; -1 for a chapter.
int ParentOf(const QList<PdfHeading>& headings, int index)
{
    int parent = index - 1;
    while (parent >= 0 && headings[parent].level >= headings[index].level)
        --parent;
    return parent;
}

/// The bookmarks take one object each from `first` on, after the one that holds them all.
void AddBookmarks(PdfUpdate& update, const QList<PdfHeading>& headings, const QList<int>& pages, int outlines)
{
    std::map<int, QList<int>> children;
    for (int index = 0; index < headings.size(); ++index)
        children[ParentOf(headings, index)].append(index);
    const auto object = [outlines](int index) { return outlines + 1 + index; };
    const auto range = [&](int index) {
        const QList<int>& items = children[index];
        return items.isEmpty()
                   ? QByteArray()
                   : " /First " + Reference(object(items.first())) + " /Last " + Reference(object(items.last())) +
                         " /Count " + QByteArray::number(index < 0 ? items.size() : -items.size());
    };

    update.Add(outlines, "<< /Type /Outlines" + range(-1) + " >>");
    for (int index = 0; index < headings.size(); ++index) {
        const int parent = ParentOf(headings, index);
        const QList<int>& siblings = children[parent];
        const qsizetype position = siblings.indexOf(index);
        QByteArray item = "<< /Title " + PdfText(headings[index].title) + " /Parent " + Reference(object(parent)) +
                          " /Dest " + Place(headings[index], pages) + range(index);
        if (position > 0)
            item += " /Prev " + Reference(object(siblings[position - 1]));
        if (position + 1 < siblings.size())
            item += " /Next " + Reference(object(siblings[position + 1]));
        update.Add(object(index), item + " >>");
    }
}

/// The same length as before, so that nothing in the file moves.
void TurnLinksIntoJumps(QByteArray& pdf)
{
    static const QRegularExpression link(R"(/S /URI\s*/URI \(#([\w-]+)\))");
    auto matches = link.globalMatch(QString::fromLatin1(pdf));
    while (matches.hasNext()) {
        const QRegularExpressionMatch match = matches.next();
        const QByteArray jump = "/S /GoTo /D /" + match.captured(1).toLatin1();
        pdf.replace(match.capturedStart(), match.capturedLength(), jump.leftJustified(match.capturedLength()));
    }
}

} // namespace

QByteArray AddNavigation(QByteArray pdf, const QList<PdfHeading>& headings)
{
    const QString text = QString::fromLatin1(pdf);
    const auto find = [&text](const char* pattern) {
        return QRegularExpression(pattern, QRegularExpression::DotMatchesEverythingOption).match(text);
    };
    const auto trailer = find(R"(trailer\s*<<.*?/Size (\d+).*startxref\s+(\d+))");
    const auto root = find(R"(trailer\s*<<.*?/Root (\d+) 0 R)");
    const auto catalog = find(qPrintable("\\n" + root.captured(1) + R"( 0 obj\s*<<(.*?)>>\s*endobj)"));
    const auto kids = find(R"(/Type /Pages\s*/Kids\s*\[(.*?)\])");
    if (!trailer.hasMatch() || !catalog.hasMatch() || !kids.hasMatch())
        return {};

    QList<int> pages;
    auto references = QRegularExpression(R"((\d+) 0 R)").globalMatch(kids.captured(1));
    while (references.hasNext())
        pages.append(references.next().captured(1).toInt());

    TurnLinksIntoJumps(pdf);
    const int outlines = trailer.captured(1).toInt();
    const int names = outlines + 1 + int(headings.size());
    QByteArray destinations = "<<";
    for (const PdfHeading& heading : headings) {
        for (const QString& name : heading.destinations)
            destinations += " /" + name.toLatin1() + " " + Place(heading, pages) + "\n";
    }
    PdfUpdate update(pdf);
    update.Add(root.captured(1).toInt(), "<<" + catalog.captured(1).toLatin1() + "/Outlines " + Reference(outlines) +
                                             " /Dests " + Reference(names) + " /PageMode /UseOutlines\n>>");
    AddBookmarks(update, headings, pages, outlines);
    update.Add(names, destinations + ">>");
    return update.Finish(root.captured(1).toInt(), names + 1, trailer.captured(2).toLatin1());
}
