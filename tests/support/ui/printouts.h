#pragma once

// Print layouts to print on, printers that write PDF files, and reading those back with poppler.

#include "common/connector.h"
#include "features/printing/paint/filled_layout.h"
#include "support/test_folder.h"
#include "toolkit/printing/printers.h"

#include <QPrinter>
#include <QProcess>

#include <gtest/gtest.h>

/// The text of each page, with single blanks between words, none around a "/". `region` is in points.
inline QStringList PdfPages(const QString& file, const QRect& region = {})
{
    QStringList arguments{"-layout", file, "-"};
    if (region.isValid())
        arguments << "-x" << QString::number(region.x()) << "-y" << QString::number(region.y()) << "-W"
                  << QString::number(region.width()) << "-H" << QString::number(region.height());
    QProcess tool;
    tool.start("pdftotext", arguments);
    EXPECT_TRUE(tool.waitForFinished(120'000) && tool.exitCode() == 0) << file.toStdString();
    QStringList pages = QString::fromUtf8(tool.readAllStandardOutput()).split(u'\f');
    pages.removeLast();
    for (QString& page : pages)
        page = page.normalized(QString::NormalizationForm_KC).simplified().replace(" / ", "/");
    return pages;
}

inline LayoutItem TextItem(const QString& text, int page, double top = 10)
{
    return {.type = LayoutItemType::TextField, .left = 20, .top = top, .page = page, .text = text};
}

inline LayoutItem FrameItem(int page, double top, double height, FrameType type = FrameType::Master)
{
    return {.left = 20, .top = top, .right = 190, .bottom = top + height, .page = page, .frameType = type};
}

/// Pages headed "Cover", "First", "Next" and "Back". The two frames begin 30 mm from the top.
inline Layout BookLayout(double firstHeight = 60, double nextHeight = 120)
{
    return {.items = {TextItem("Cover", 1), TextItem("First", 2), FrameItem(2, 30, firstHeight), TextItem("Next", 3),
                      FrameItem(3, 30, nextHeight), TextItem("Back", 4)},
            .pages = std::vector<LVPageInfo>(4)};
}

/// Checks headings and numbers of a printout through BookLayout(), and that nothing else lies outside its frames.
/// Gives the text in the frames.
inline QString ReadBook(const QString& file)
{
    const QStringList pages = PdfPages(file);
    const QStringList framed = PdfPages(file, {50, 80, 490, 350});
    // The order in which poppler reads a page depends on the region.
    const auto letters = [](QString text) {
        std::ranges::sort(text.remove(u' '));
        return text;
    };
    const int total = static_cast<int>(pages.size());
    EXPECT_GE(total, 3);
    for (int page = 1; page <= total; ++page) {
        const QString heading = page == 1 ? "Cover" : page == 2 ? "First" : page == total ? "Back" : "Next";
        const QString expected = QString("%1%2%3/%4").arg(heading, framed.value(page - 1)).arg(page).arg(total);
        EXPECT_EQ(letters(pages[page - 1]), letters(expected)) << pages[page - 1].toStdString();
        EXPECT_EQ(framed.value(page - 1).isEmpty(), page == 1 || page == total);
    }
    return framed.join(u' ').simplified();
}

/// The printers "Office", which is the default, and "Lab". Each document becomes a file.
class PdfPrinters : public PrintSpooler {
public:
    struct Document {
        QString printer;
        QString name;
        QString file;
    };

    PdfPrinters() { ThePrinters().RefreshPrinterList(); }

    std::vector<PrinterEntry> Printers() const override { return installed; }
    bool HasPrinters() const override { return !installed.empty(); }
    bool ReadDefaults(PrinterSettings&) const override { return true; }
    bool Open(QPrinter& printer, const PrinterSettings& settings) const override
    {
        documents.push_back({settings.name.isEmpty() ? "Office" : settings.name, printer.docName(),
                             TestPath(QString("printout%1.pdf").arg(documents.size()))});
        printer.setOutputFileName(documents.back().file);
        PrinterSettings{.orientation = settings.orientation}.ApplyTo(printer);
        return true;
    }

    std::vector<PrinterEntry> installed{{"Office", {}, {}, {}}, {"Lab", {}, {}, {}}};
    mutable std::vector<Document> documents;

private:
    Connection<PrintSpooler> m_connection{*this};
};
