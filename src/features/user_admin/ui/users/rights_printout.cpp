#include "features/user_admin/ui/users/rights_printout.h"

#include "toolkit/printing/paint/page_layout.h"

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

RightsPrintout::RightsPrintout(RightsSelection selection, RightsScope scope, Progress progress)
    : m_selection(std::move(selection)), m_scope(scope), m_progress(std::move(progress))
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

int RightsPrintout::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    painter.setFont(MakePrintFont(painter, -FontPoints));
    const int lineHeight = painter.fontMetrics().height();
    const auto rowsOfPage = [&](int page) { return (page == 1 ? first : following).rect.height() / lineHeight; };
    if (rowsOfPage(1) < 1 || rowsOfPage(2) < 1)
        return 0;
    m_pages = Paginate(rowsOfPage);
    return static_cast<int>(m_pages.size());
}

bool RightsPrintout::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    if (m_progress)
        m_progress(page + 1, static_cast<int>(m_pages.size()));
    DrawLines(painter, MakePrintFont(painter, -FontPoints), area.rect, m_pages[page]);
    return true;
}
