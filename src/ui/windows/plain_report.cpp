#include "ui/windows/plain_report.h"

#include "ui/toolkit/frames/mdi_client.h"
#include "ui/toolkit/frames/view_commands.h"
#include "ui/toolkit/lists/x_list_view.h"

MDIFrame* ShowPlainReport(const PlainReport& report)
{
    constexpr int UsualWidth = 20;
    if (!TheMDIClient())
        return nullptr;
    auto view = std::make_unique<XListView>();
    XListCtrl& list = view->List();
    for (int column = 0; column < report.columns.size(); ++column)
        list.AddColumn(report.columns[column],
                       report.columnWidths.value(column, UsualWidth) * list.fontMetrics().averageCharWidth());
    for (const QString& line : report.lines)
        list.AddRow(line.split('\t'));
    HandleListOutput(*view);
    return TheMDIClient()->AddFrame(FrameWithToolBar(std::make_unique<XMDIFrame>(), report.title, std::move(view),
                                                     {{ExportListCommand}, {PrintListCommand}}),
                                    QRect({}, report.size));
}
