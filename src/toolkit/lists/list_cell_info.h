#pragma once

#include "common/geometry/color.h"

#include <QString>
#include <QStringList>

#include <cstdint>
#include <memory>
#include <vector>

/// A cell text that holds this character is drawn and printed right-aligned, without it.
inline constexpr QChar RightAlignMark{0x01};

/// The text as it is drawn, printed and exported.
inline QString WithoutAlignMarks(QString text)
{
    return text.remove(RightAlignMark);
}

enum class ButtonZone : std::uint8_t {
    None = 0,
    RightEnd = 1,
    WholeCell = 2
};

/// The entries of a drop-down cell.
struct CellChoices {
    QStringList entries;
    int dropDownRows = 10;
    int choiceIndex = 0;
};

struct CellProgress {
    float progressValue = 0; ///< Percent.
    Color progressColor{};
    bool showProgressText = true;
    QString progressFormat; ///< For a double; empty means one decimal and a percent sign.
};

/// One cell of an XListCtrl. What few cells need is kept apart, since lists grow to a million cells.
struct ListCellInfo {
    static constexpr int NoCheckBox = -1;
    static constexpr int NoBitmap = -1;

    QString text;
    std::unique_ptr<CellChoices> choices;
    std::unique_ptr<CellProgress> progress; ///< Set: the cell shows a bar in place of its text.
    Color textColor{};
    Color backColor{0xFFFFFF};
    Color checkColor{0xFF7878};
    int state = 0; ///< Not 0: bold.
    int textLimit = 256;
    std::int16_t bitmapIndex = NoBitmap;
    std::int8_t checkState = NoCheckBox;
    ButtonZone buttonZone = ButtonZone::None;
    bool editable = false;
    bool checkEnabled = true;
    bool buttonEnabled = true;
    bool dropDownEnabled = true;
    bool isDropDown = false;
};

struct ListRow {
    std::vector<ListCellInfo> cells;
    std::int64_t rowData = 0;
    bool enabled = true;
};
