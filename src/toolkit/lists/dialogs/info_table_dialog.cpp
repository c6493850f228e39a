#include "toolkit/lists/dialogs/info_table_dialog.h"

#include "common/format.h"
#include "common/strings/string_lists.h"
#include "toolkit/lists/dialogs/dialog_list.h"

namespace {

constexpr QChar ColorMark{0x01};
constexpr int DefaultColumnWidth = 100;
constexpr int Hexadecimal = 16;

void SetCell(XListCtrl& list, int row, int column, const QString& piece)
{
    const qsizetype end = piece.startsWith(ColorMark) ? piece.indexOf(ColorMark, 1) : -1;
    bool colored = false;
    const Color background = end > 0 ? piece.mid(1, end - 1).toUInt(&colored, Hexadecimal) : 0;
    list.SetCellTextColors(row, column, piece.mid(end + 1), {}, colored ? std::optional(background) : std::nullopt);
}

} // namespace

DialogInfoTable::DialogInfoTable(const UiText& caption, const QStringList& lines, const std::vector<int>& columnWidths,
                                 const UiText& okText, QWidget* parent)
    : XDialog(caption.isEmpty() ? "Info table" : caption, parent)
{
    if (!okText.isEmpty())
        OkButton()->setText(okText);

    XListCtrl& list = *Body().Add(IdList, new DialogListCtrl);
    for (const QString& heading : SplitString(lines.value(0), '\n')) {
        const auto column = static_cast<std::size_t>(list.GetColumnCount());
        list.AddColumn(heading, column < columnWidths.size() ? columnWidths[column] : DefaultColumnWidth);
    }
    for (const QString& line : lines.mid(1)) {
        const int row = list.AddRow({});
        int column = 0;
        for (const QString& piece : SplitString(line, '\n'))
            SetCell(list, row, column++, piece);
    }
}

QString DialogInfoTable::ColoredCell(const QString& text, Color background)
{
    return ColorMark + Format("%X", background) + ColorMark + text;
}
