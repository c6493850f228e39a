#include "toolkit/lists/list_export.h"

#include "common/files/file_content.h"
#include "common/format.h"
#include "common/prompts.h"
#include "common/system/program_folders.h"
#include "common/time/locale_settings.h"
#include "platform/file_error.h"
#include "toolkit/lists/texts.h"
#include "toolkit/lists/x_list_view.h"

namespace {

constexpr int MaxHeadingLength = 200;

template <class FieldOf>
void AppendLine(QString& content, int columnCount, FieldOf fieldOf)
{
    for (int column = 0; column < columnCount; ++column) {
        if (column > 0)
            content += ';';
        content += WithoutAlignMarks(fieldOf(column));
    }
    content += "\r\n";
}

} // namespace

bool ExportListCtrlCsv(const XListView& view, const std::set<int>& decimalColumns)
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

    const std::optional<QString> title = view.ParentFrame() ? std::optional(view.Title()) : std::nullopt;
    const QChar separator = QLatin1Char(TheLocaleSettings().decimalSeparator);
    if (WriteWholeFile(path, FormatListCsv(view.List(), title, decimalColumns, separator)))
        return true;
    ShowSystemErrorMessage(platform::LastErrorCode(), path);
    return false;
}

QByteArray FormatListCsv(const XListCtrl& list, const std::optional<QString>& title,
                         const std::set<int>& decimalColumns, QChar decimalSeparator)
{
    QString content = title ? *title + "\n\n" : QString();
    AppendLine(content, list.GetColumnCount(),
               [&](int column) { return list.GetColumnHeading(column).left(MaxHeadingLength); });
    for (const int row : list.GetSelectedOrAllRows()) {
        AppendLine(content, list.GetColumnCount(), [&](int column) {
            QString field = list.GetCellText(row, column);
            if (decimalColumns.contains(column))
                field.replace('.', decimalSeparator);
            return field.replace('\r', ' ').replace('\n', ' ');
        });
    }
    return ToCodePage(content);
}
