#include "features/user_admin/ui/users/rights_printout.h"

#include "toolkit/paint/fonts.h"
#include "toolkit/printing/list_print_layout.h"

#include <QPagedPaintDevice>
#include <QPainter>

namespace {

constexpr int FontPoints = 10;
constexpr int ValueColumnCharacters = 40;
constexpr int RowsBetweenEntries = 2;
constexpr int RowsNeededForRight = 2;
/// An entry does not begin in the last quarter of a page.
constexpr int PageQuarters = 4;

class Paginator {
public:
    Paginator(const std::function<int(int)>& rowsOfPage, bool namesOnly)
        : m_rowsOfPage(rowsOfPage), m_namesOnly(namesOnly)
    {
    }

    void Add(const RightsReportEntry& entry)
    {
        if (m_row > 0 && !m_namesOnly)
            m_row += RowsBetweenEntries;
        if (RowsLeft() * PageQuarters < Rows())
            BreakPage();
        AddLine(m_namesOnly ? entry.name : entry.name + ':');
        if (!m_namesOnly)
            ++m_row;
        for (const RightsReportEntry::Setting& setting : entry.settings)
            AddLine(setting.label + ':', setting.value);
        for (const UserRightsNameInfo& right : entry.rights)
            AddLine(right.name, '(' + right.path + ')', RowsNeededForRight);
    }

    void BreakPage()
    {
        if (pages.back().empty())
            return;
        pages.emplace_back();
        m_row = 0;
    }

    std::vector<RightsPrintout::Page> pages = std::vector<RightsPrintout::Page>(1);

private:
    int Rows() const { return m_rowsOfPage(static_cast<int>(pages.size())); }
    int RowsLeft() const { return Rows() - m_row; }

    void AddLine(const QString& text, const QString& value = {}, int rowsNeeded = 1)
    {
        if (RowsLeft() < rowsNeeded)
            BreakPage();
        pages.back().push_back({m_row++, text, value});
    }

    const std::function<int(int)>& m_rowsOfPage;
    bool m_namesOnly;
    int m_row = 0;
};

void DrawLines(QPainter& painter, const QFont& font, const QRect& area, const RightsPrintout::Page& lines)
{
    painter.setFont(font);
    painter.setPen(Qt::black);
    const QFontMetrics metrics = painter.fontMetrics();
    const int valueLeft = area.left() + ValueColumnCharacters * (metrics.horizontalAdvance('0') + 1);
    for (const RightsPrintout::Line& line : lines) {
        const int baseline = area.top() + line.row * metrics.height() + metrics.ascent();
        painter.drawText(area.left(), baseline, line.text);
        painter.drawText(valueLeft, baseline, line.value);
    }
}

} // namespace

RightsPrintout::RightsPrintout(RightsSelection selection, RightsScope scope, ListPrintLayout* layout)
    : m_selection(std::move(selection)), m_scope(scope), m_layout(layout)
{
}

QString RightsPrintout::DocumentName() const
{
    return m_scope == RightsScope::UsersOnly ? "ZELK Users" : "ZELK User rights";
}

std::vector<RightsPrintout::Page> RightsPrintout::Paginate(const std::function<int(int)>& rowsOfPage) const
{
    const bool namesOnly = m_scope == RightsScope::UsersOnly;
    Paginator paginator(rowsOfPage, namesOnly);
    for (const UserInfo& user : m_selection.users)
        paginator.Add(MakeReportEntry(user, m_scope));
    if (!namesOnly && !m_selection.ldapGroups.empty())
        paginator.BreakPage();
    for (const LDAPGroupInfo& group : m_selection.ldapGroups)
        paginator.Add(MakeReportEntry(group, m_scope));
    return paginator.pages;
}

bool RightsPrintout::Print(QPagedPaintDevice& device, const QString& printId,
                           const std::function<void(int, int)>& progress) const
{
    QPainter painter;
    if (!painter.begin(&device))
        return false;
    const QFont font = MakeFont("Tahoma", -FontPoints * device.logicalDpiY() / PointsPerInch);
    const int lineHeight = QFontMetrics(font, &device).height();
    const std::vector<Page> pages = Paginate([&](int page) { return TextArea(painter, page).height() / lineHeight; });

    const int textPages = static_cast<int>(pages.size());
    const int lastFramePage = LastFramePage();
    const int total = textPages + (m_layout ? m_layout->PageCount() - lastFramePage : 0);
    for (int page = 1; page <= total; ++page) {
        if (page > 1 && !device.newPage())
            return false;
        if (progress)
            progress(page, total);
        if (m_layout)
            m_layout->PrintLayout(painter, printId,
                                  page > textPages ? lastFramePage + page - textPages : std::min(page, lastFramePage));
        if (page <= textPages)
            DrawLines(painter, font, TextArea(painter, page), pages[page - 1]);
        if (m_layout)
            m_layout->PrintLayoutPageNumber(painter, page, total);
    }
    return painter.end();
}

/// The layout's page that repeats for as long as there is text.
int RightsPrintout::LastFramePage() const
{
    int page = m_layout ? m_layout->PageCount() : 1;
    while (page > 1 && m_layout->CountFrames(page) == 0)
        --page;
    return page;
}

QRect RightsPrintout::TextArea(const QPainter& painter, int page) const
{
    if (m_layout)
        return m_layout->GetLayoutFrameRect(painter, std::min(page, LastFramePage()));
    return {0, 0, painter.device()->width(), painter.device()->height()};
}
