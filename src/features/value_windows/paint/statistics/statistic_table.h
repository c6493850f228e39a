#pragma once

#include "engine/project/change/channel_watch.h"
#include "features/analysis/statistics/statistic_job.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/printing/paint/page_layout.h"

#include <span>

/// What differs between the table in a window and on paper.
struct StatisticTableLook {
    CharCell cell;
    QString heading;
    bool shaded = true;
    QColor textColor = Qt::black;
    QColor timeColor = Qt::black;
    QColor lineColor = Qt::black;
    bool linesToBottom = false; ///< else the lines between the columns end with the last row
    int skippedColumns = 0;     ///< after the first
    bool onPaper = false;       ///< where nobody can scroll
};

/// Draws a computed statistic in the painter's font. GUI thread.
class StatisticTable {
public:
    /// Both must outlive the table.
    StatisticTable(const CProject& project, const MultiFramePrintJob& job, StatisticTableLook look);

    /// How many rows fit below the header.
    int RowsIn(const QRect& area) const;
    /// The header, and a row for each channel. Columns that do not fit are left out, but never the first two.
    void Draw(QPainter& painter, const QRect& area, std::span<const Channel* const> channels) const;

private:
    struct PlacedColumn {
        StatisticColumn id;
        int left;
        int width;
    };

    int HeaderHeight() const;
    std::vector<PlacedColumn> MeasureColumns() const;
    void PlaceColumns(std::vector<PlacedColumn>& columns, const QRect& area) const;
    int WidthOf(const std::vector<PlacedColumn>& columns, bool withCutTexts) const;
    void FitToPaper(std::vector<PlacedColumn>& columns, int width) const;
    void DrawCell(QPainter& painter, const PlacedColumn& column, int top, const Channel& channel) const;

    const CProject& m_project;
    const MultiFramePrintJob& m_job;
    const StatisticTableLook m_look;
};

/// The selected channels of a computed statistic on paper.
class StatisticPrintout : public PageContent {
public:
    StatisticPrintout(CProject& project, MultiFramePrintJob job);

    PrintScope Scope(const QString& printId, const QString& dataFile) const;

    int Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following) override;
    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override;
    bool MayPause() const override { return true; }
    bool RepeatsAsMaster() const override { return true; }

private:
    StatisticTable TableIn(QPainter& painter, const OutputArea& area) const;

    CProject& m_project;
    const ChannelWatch m_channels;
    MultiFramePrintJob m_job;
    std::vector<const Channel*> m_rows;
    RowPaging m_paging;
};
