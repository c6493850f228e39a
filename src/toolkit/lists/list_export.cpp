#include "toolkit/lists/list_export.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/painted_loop.h"
#include "common/prompts.h"
#include "common/strings/exported_text.h"
#include "common/system/program_folders.h"
#include "common/time/locale_settings.h"
#include "platform/file_error.h"
#include "toolkit/lists/texts.h"
#include "toolkit/lists/x_list_view.h"

namespace {

constexpr int MaxHeadingLength = 200;

/// Lists grow to a million cells, so each text is gone through once and copied nowhere else.
class CsvText {
public:
    /// With a line break in a text, the rest of the row would become a row of its own.
    void AppendCell(const QString& text, QChar decimalPoint)
    {
        for (const QChar letter : text) {
            if (letter == '.')
                m_text.push_back(decimalPoint.unicode());
            else if (letter != RightAlignMark)
                m_text.push_back(letter == '\r' || letter == '\n' ? u' ' : letter.unicode());
        }
    }

    void Append(QStringView text) { m_text.append(text.utf16(), text.size()); }

    void EndRow()
    {
        constexpr std::size_t PieceSize = 16'000;
        m_text += u"\r\n";
        if (m_text.size() > PieceSize)
            Convert();
    }

    QByteArray TakeBytes()
    {
        Convert();
        return ToExportedText(std::move(m_bytes));
    }

private:
    void Convert()
    {
        m_bytes += ToStoredText(QString::fromUtf16(m_text.data(), std::ssize(m_text)));
        m_text.clear();
    }

    std::u16string m_text; ///< not converted yet
    QByteArray m_bytes;
};

} // namespace

bool ExportListCtrlCsv(XListView& view, const std::set<int>& decimalColumns)
{
    const QPointer<const XListView> alive = &view;
    const QString path = ChooseFile({.kind = FilePrompt::Kind::Save,
                                     .title = text::SelectExportFile,
                                     .startFolder = GetProgramFolders().exports,
                                     .description = Format("%s (*.csv)", text::ExportFiles),
                                     .pattern = "*.csv",
                                     .defaultExtension = "csv"});
    if (path.isEmpty() || !alive)
        return false;

    view.CompleteRows();
    const std::optional<QString> title = view.ParentFrame() ? std::optional(view.Title()) : std::nullopt;
    const QChar separator = QLatin1Char(TheLocaleSettings().decimalSeparator);
    const QByteArray content = FormatListCsv(view.List(), title, decimalColumns, separator);
    bool written = false;
    DoLongWork("Export...", BusyFlag::NoCancel, [&](const WorkReport&) { written = WriteWholeFile(path, content); });
    if (written)
        return true;
    ShowSystemErrorMessage(platform::LastErrorCode(), path);
    return false;
}

QByteArray FormatListCsv(const XListCtrl& list, const std::optional<QString>& title,
                         const std::set<int>& decimalColumns, QChar decimalSeparator)
{
    CsvText content;
    if (title)
        content.Append(*title + "\n\n");
    const int columnCount = list.GetColumnCount();
    for (int column = 0; column < columnCount; ++column) {
        content.Append(column > 0 ? u";" : u"");
        content.Append(WithoutAlignMarks(list.GetColumnHeading(column).left(MaxHeadingLength)));
    }
    content.EndRow();

    std::vector<QChar> decimalPoints(columnCount, '.');
    for (const int column : decimalColumns) {
        if (column < columnCount)
            decimalPoints[column] = decimalSeparator;
    }
    PaintedLoop loop;
    for (const int row : list.GetSelectedOrAllRows()) {
        loop.Next();
        for (int column = 0; column < columnCount; ++column) {
            content.Append(column > 0 ? u";" : u"");
            if (const ListCellInfo* cell = list.GetCellInfo(row, column))
                content.AppendCell(cell->text, decimalPoints[column]);
        }
        content.EndRow();
    }
    return content.TakeBytes();
}
