#include "features/settings_sheet/paint/report_printout.h"

#include "toolkit/paint/layout_text.h"
#include "toolkit/paint/text_drawing.h"

namespace {

int LinePitch(QPainter& painter, const OutputArea& area)
{
    return std::max(SetupLayoutTextFont(painter, area.font, area.textColor).rowHeight, 1);
}

} // namespace

int ReportPrintout::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    m_paging = {first.rect.height() / LinePitch(painter, first),
                following.rect.height() / LinePitch(painter, following)};
    return m_paging.PageCount(m_lines.size());
}

bool ReportPrintout::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    const int pitch = LinePitch(painter, area);
    int top = area.rect.top();
    for (const QString& line : m_lines.mid(m_paging.FirstRowOf(page), m_paging.RowsOf(page))) {
        TextOutString(painter, area.rect.left(), top, line);
        top += pitch;
    }
    return true;
}
