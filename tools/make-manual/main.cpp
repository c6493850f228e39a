// Makes the PDF manual of the Markdown chapters that a contents page links to.
//
// A line `<!-- help: Name, Other -->` before a heading names it for the program's help. A chapter is also named for its
// file, and a link from one chapter to another becomes a jump.

#include "make-manual/pdf_navigation.h"

#include <QAbstractTextDocumentLayout>
#include <QBuffer>
#include <QDir>
#include <QFileInfo>
#include <QGuiApplication>
#include <QPainter>
#include <QPdfWriter>
#include <QRegularExpression>
#include <QSaveFile>
#include <QTextBlock>
#include <QTextDocument>
#include <QTextTable>

#include <cmath>
#include <cstdio>

namespace {

constexpr int UsageError = 2;
constexpr int PointsPerInch = 72;
constexpr int Resolution = 600;
constexpr double MarginMillimetres = 18;
constexpr double FooterPoints = 24;
constexpr double TextPoints = 9.5;
/// What a reader shows above a heading that it jumps to, in points.
constexpr double SpaceAbove = 8;
constexpr double PictureScale = 0.7;
/// A heading that begins below this part of a page goes to the next one.
constexpr double LowestHeading = 0.93;

struct Source {
    QString markdown;
    QList<QStringList> destinations; ///< of each heading
};

/// Plain names, which a PDF can hold as they stand.
QStringList NamesIn(const QString& list)
{
    static const QRegularExpression separators("[^\\w-]+");
    return list.split(separators, Qt::SkipEmptyParts);
}

QString ReadText(const QString& path)
{
    QFile file(path);
    if (!file.open(QFile::ReadOnly))
        std::fprintf(stderr, "make-manual: cannot read %s\n", qPrintable(path));
    return QString::fromUtf8(file.readAll());
}

/// Links within the manual lead to the chapters' names. Others would lead nowhere, and keep only their text.
QString AdaptLinks(QString line)
{
    static const QRegularExpression chapter(R"((?<!!)\[([^\]]+)\]\(([\w-]+)\.md\))");
    static const QRegularExpression elsewhere(R"((?<!!)\[([^\]]+)\]\((?!#|https?:)[^)]+\))");
    return line.replace(chapter, "[\\1](#\\2)").replace(elsewhere, "\\1");
}

void AppendChapter(Source& source, const QString& path)
{
    static const QRegularExpression help("^<!-- help: (.*) -->$");
    QStringList names{QFileInfo(path).completeBaseName()};
    bool code = false;
    for (const QString& line : ReadText(path).split('\n')) {
        if (const auto match = help.match(line); match.hasMatch()) {
            names += NamesIn(match.captured(1));
            continue;
        }
        code ^= line.startsWith("```");
        if (line.startsWith('#') && !code) {
            source.destinations.append(names);
            names.clear();
        }
        source.markdown += (code ? line : AdaptLinks(line)) + '\n';
    }
    source.markdown += '\n';
}

Source ReadManual(const QString& contents)
{
    Source source;
    AppendChapter(source, contents);
    static const QRegularExpression link(R"(\]\(([\w-]+\.md)\))");
    auto chapters = link.globalMatch(ReadText(contents));
    while (chapters.hasNext())
        AppendChapter(source, QFileInfo(contents).dir().filePath(chapters.next().captured(1)));
    return source;
}

void StyleTables(QTextFrame* frame)
{
    constexpr double Padding = 3;
    for (QTextFrame* child : frame->childFrames()) {
        if (auto* table = qobject_cast<QTextTable*>(child)) {
            QTextTableFormat format = table->format();
            format.setBorder(1);
            format.setBorderCollapse(true);
            format.setBorderBrush(Qt::lightGray);
            format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
            format.setCellPadding(Padding);
            format.setCellSpacing(0);
            format.setHeaderRowCount(1);
            format.setTopMargin(Padding);
            format.setBottomMargin(2 * Padding);
            format.setWidth(QTextLength(QTextLength::PercentageLength, 100));
            table->setFormat(format);
        }
        StyleTables(child);
    }
}

/// Chapters begin on a page of their own, and pictures are as wide as the text at most.
void StyleBlocks(QTextDocument& document, double widestPicture)
{
    QTextCursor cursor(&document);
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        if (format.headingLevel() == 1 && block != document.begin())
            format.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
        cursor.setPosition(block.position());
        cursor.setBlockFormat(format);
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            QTextImageFormat picture = part.fragment().charFormat().toImageFormat();
            if (!picture.isValid())
                continue;
            const QImage image(document.baseUrl().resolved(QUrl(picture.name())).toLocalFile());
            picture.setWidth(std::min(image.width() * PictureScale, widestPicture));
            picture.setHeight(picture.width() * image.height() / std::max(1, image.width()));
            cursor.setPosition(part.fragment().position());
            cursor.setPosition(part.fragment().position() + part.fragment().length(), QTextCursor::KeepAnchor);
            cursor.setCharFormat(picture);
        }
    }
}

class ManualPages {
public:
    ManualPages(QTextDocument& document, QPdfWriter& writer) : m_document(document), m_writer(writer)
    {
        m_page = QSizeF(writer.width(), writer.height() - FooterPoints * Resolution / PointsPerInch);
        document.documentLayout()->setPaintDevice(&writer);
        LayOut();
    }

    /// No heading stands alone at the foot of a page.
    void KeepHeadingsWithText()
    {
        for (QTextBlock block = m_document.begin(); block.isValid(); block = block.next()) {
            QTextBlockFormat format = block.blockFormat();
            const double place = m_document.documentLayout()->blockBoundingRect(block).top() / m_page.height();
            if (format.headingLevel() <= 1 || place - std::floor(place) < LowestHeading)
                continue;
            format.setPageBreakPolicy(QTextFormat::PageBreak_AlwaysBefore);
            QTextCursor(block).setBlockFormat(format);
            LayOut();
        }
    }

    QList<PdfHeading> Headings(const QList<QStringList>& destinations) const
    {
        QList<PdfHeading> headings;
        const QMarginsF margins = m_writer.pageLayout().margins(QPageLayout::Point);
        const double height = m_writer.pageLayout().fullRect(QPageLayout::Point).height();
        for (QTextBlock block = m_document.begin(); block.isValid(); block = block.next()) {
            const int level = block.blockFormat().headingLevel();
            if (level == 0)
                continue;
            const double top = m_document.documentLayout()->blockBoundingRect(block).top();
            const int page = int(top / m_page.height());
            const double below = (top - page * m_page.height()) * PointsPerInch / Resolution;
            headings.append({block.text(), level, page, height - margins.top() - below + SpaceAbove,
                             destinations.value(headings.size())});
        }
        return headings;
    }

    void Paint()
    {
        QPainter painter(&m_writer);
        painter.setRenderHint(QPainter::LosslessImageRendering);
        for (int page = 0; page < m_document.pageCount(); ++page) {
            if (page > 0)
                m_writer.newPage();
            const QRectF visible(QPointF(0, page * m_page.height()), m_page);
            painter.save();
            painter.translate(0, -visible.top());
            QAbstractTextDocumentLayout::PaintContext context;
            context.palette.setColor(QPalette::Text, Qt::black);
            context.clip = visible;
            painter.setClipRect(visible);
            m_document.documentLayout()->draw(&painter, context);
            painter.restore();
            painter.setFont(m_document.defaultFont());
            painter.drawText(QRectF(0, m_page.height(), m_page.width(), m_writer.height() - m_page.height()),
                             Qt::AlignBottom | Qt::AlignRight, QString::number(page + 1));
        }
    }

private:
    /// From the start: Qt loses blocks when it lays out only what follows a new page break.
    void LayOut()
    {
        m_document.setPageSize({});
        m_document.setPageSize(m_page);
    }

    QTextDocument& m_document;
    QPdfWriter& m_writer;
    QSizeF m_page;
};

bool WriteManual(const QString& contents, const QString& target)
{
    const Source source = ReadManual(contents);
    QTextDocument document;
    document.setBaseUrl(QUrl::fromLocalFile(QFileInfo(contents).absoluteFilePath()));
    QFont font("DejaVu Sans");
    font.setPointSizeF(TextPoints);
    document.setDefaultFont(font);
    document.setMarkdown(source.markdown, QTextDocument::MarkdownFeatures(QTextDocument::MarkdownDialectGitHub) |
                                              QTextDocument::MarkdownNoHTML);

    QByteArray pdf;
    QList<PdfHeading> headings;
    {
        QBuffer buffer(&pdf);
        buffer.open(QBuffer::WriteOnly);
        QPdfWriter writer(&buffer);
        writer.setResolution(Resolution);
        writer.setPageSize(QPageSize(QPageSize::A4));
        const double margin = MarginMillimetres;
        writer.setPageMargins({margin, margin, margin, margin}, QPageLayout::Millimeter);
        writer.setTitle("ZELK manual");
        constexpr double PixelsPerInch = 96;
        StyleTables(document.rootFrame());
        StyleBlocks(document, writer.width() * PixelsPerInch / Resolution);
        ManualPages pages(document, writer);
        pages.KeepHeadingsWithText();
        headings = pages.Headings(source.destinations);
        pages.Paint();
    }
    pdf = AddNavigation(pdf, headings);
    QSaveFile file(target);
    return !pdf.isEmpty() && headings.size() == source.destinations.size() && file.open(QSaveFile::WriteOnly) &&
           file.write(pdf) == pdf.size() && file.commit();
}

} // namespace

int main(int argc, char** argv)
{
    const QGuiApplication application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    if (arguments.size() != 3) {
        std::fputs("make-manual CONTENTS.md TARGET.pdf\n", stderr);
        return UsageError;
    }
    if (WriteManual(arguments[1], arguments[2]))
        return 0;
    std::fprintf(stderr, "make-manual: could not make %s\n", qPrintable(arguments[2]));
    return 1;
}
