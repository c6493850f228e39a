#pragma once

#include "toolkit/printing/paint/page_content.h"

#include <QStringList>

/// The lines of the settings report on paper.
class ReportPrintout : public PageContent {
public:
    explicit ReportPrintout(QStringList lines) : m_lines(std::move(lines)) {}

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }
    bool NumbersPlainPages() const override { return false; }

private:
    QStringList m_lines;
    RowPaging m_paging;
};
