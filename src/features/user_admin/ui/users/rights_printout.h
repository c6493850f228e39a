#pragma once

#include "engine/settings/users/admin/rights_report.h"

#include <QRect>

#include <functional>

class ListPrintLayout;
class QPagedPaintDevice;
class QPainter;

/// Users and directory groups on paper, with their settings and rights as far as the scope goes.
class RightsPrintout {
public:
    struct Line {
        int row; ///< from the top of the text area
        QString text;
        QString value;
    };
    using Page = std::vector<Line>;

    /// Without a layout the whole page is the text area. The layout must outlive the printout.
    RightsPrintout(RightsSelection selection, RightsScope scope, ListPrintLayout* layout = nullptr);

    QString DocumentName() const;

    /// `rowsOfPage` tells how many lines fit on a page, counted from 1.
    std::vector<Page> Paginate(const std::function<int(int page)>& rowsOfPage) const;

    /// False when the device failed. `progress` is told of each page before it is printed.
    bool Print(QPagedPaintDevice& device, const QString& printId = {},
               const std::function<void(int page, int total)>& progress = {}) const;

private:
    int LastFramePage() const;
    QRect TextArea(const QPainter& painter, int page) const;

    RightsSelection m_selection;
    RightsScope m_scope;
    ListPrintLayout* m_layout;
};
