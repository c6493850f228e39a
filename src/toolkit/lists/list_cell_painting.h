#pragma once

#include "toolkit/lists/list_cell_info.h"

#include <QPoint>
#include <QRect>
#include <QStyledItemDelegate>

#include <optional>

class XListCtrl;

inline constexpr int CheckBoxSize = 12;
inline constexpr Color ProgressFrameColor = 0xE0E0E0;

/// An empty `mark` leaves the box unchecked.
void PaintCheckBox(QPainter& painter, QPoint topLeft, std::optional<Color> mark);
/// Fills the part of `track` that the progress has reached and returns that part.
QRect PaintProgressBar(QPainter& painter, const QRect& track, const CellProgress& progress);

/// Where the cell's push button lies; empty when it has none.
QRect ButtonZoneRect(const ListCellInfo& cell, const QRect& cellRect);
/// What a button at the right end leaves of the cell.
QRect RectBesideButton(const ListCellInfo& cell, const QRect& cellRect);

/// Draws the cells of an XListCtrl.
class ListCellDelegate : public QStyledItemDelegate {
public:
    explicit ListCellDelegate(XListCtrl& list);

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    struct Look;

    Look LookOf(const QStyleOptionViewItem& option, const QModelIndex& index) const;
    QRect PaintContent(QPainter& painter, const QRect& rect, const Look& look) const;
    void PaintBorders(QPainter& painter, const QRect& rect, const QModelIndex& index) const;
    void PaintCheckCell(QPainter& painter, const QRect& rect, const Look& look) const;
    void PaintDropDownCell(QPainter& painter, const QRect& rect, const Look& look) const;
    static void PaintProgressCell(QPainter& painter, const QRect& rect, const Look& look);
    void PaintText(QPainter& painter, const QRect& rect, const Look& look) const;

    XListCtrl& m_list;
};
