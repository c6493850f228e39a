#pragma once

#include "features/printing/paint/layout.h"
#include "toolkit/dialogs/x_dialog.h"

/// What the dialogs of all items share: a copy of the item, and its position in millimetres.
class LayoutItemDialog : public XDialog {
public:
    enum PositionId {
        IdWidth = 3026,
        IdHeight = 3725,
        IdTop = 3802,
        IdLeft = 3803
    };

    /// Changes `target` on OK.
    bool Edit(LayoutItem& target);

protected:
    static constexpr int FarthestPosition = 2000;

    LayoutItemDialog(const UiText& title, const LayoutItem& item);

    /// With `leastSize`, width and height too.
    Form AddPosition(std::optional<int> leastSize);
    /// After OK, with the position stored. False leaves the item as it was.
    virtual bool Apply() { return true; }

    LayoutItem m_item;
    double m_width;
    double m_height;
};
