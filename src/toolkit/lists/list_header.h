#pragma once

#include <QHeaderView>

#include <functional>

enum class HeaderBitmap;

/// The header of an XListCtrl: draws the all-checked indicators and the sort arrow.
class CXHeaderCtrl : public QHeaderView {
public:
    /// `checkOf` gives a column's indicator: 0, 1, or a negative number for none.
    CXHeaderCtrl(std::function<int(int)> checkOf, QWidget* parent);

    void SetBitmap(int column, HeaderBitmap bitmap);

protected:
    void initStyleOptionForIndex(QStyleOptionHeader* option, int logicalIndex) const override;

private:
    std::function<int(int)> m_checkOf;
    int m_bitmapColumn = -1;
    HeaderBitmap m_bitmap{};
};
