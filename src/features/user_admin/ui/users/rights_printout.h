#pragma once

#include "engine/settings/users/admin/rights_report.h"
#include "toolkit/printing/paint/page_content.h"

#include <functional>

/// Users and directory groups on paper, with their settings and rights as far as the scope goes.
class RightsPrintout : public PageContent {
public:
    struct Line {
        int row; ///< from the top of the text area
        QString text;
        QString value;
    };
    using Page = std::vector<Line>;

    using Progress = std::function<void(int page, int total)>;

    /// `progress` is told of each page before it is printed.
    RightsPrintout(RightsSelection selection, RightsScope scope, Progress progress = {});

    QString DocumentName() const;

    /// `rowsOfPage` tells how many lines fit on a page, counted from 1.
    std::vector<Page> Paginate(const std::function<int(int page)>& rowsOfPage) const;

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }
    bool NumbersPlainPages() const override { return false; }

private:
    RightsSelection m_selection;
    RightsScope m_scope;
    Progress m_progress;
    std::vector<Page> m_pages;
};
