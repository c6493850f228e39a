#pragma once

#include "features/screens/paint/command.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/controls/small_controls.h"
#include "toolkit/controls/x_button.h"

// The commands that are windows of their own. GUI thread only.

class SWButton : public XButton {
public:
    /// With the command's caption, look and picture.
    explicit SWButton(const SWCommandInfo& command);
};

class SWSlider : public XSliderCtrl {
public:
    explicit SWSlider(const SWItemInfo& item);

    /// Between the item's low and high value.
    float ScaledValue() const;
    void SetScaledValue(float value);

protected:
    void wheelEvent(QWheelEvent* event) override;

private:
    float m_minimum;
    float m_maximum;
};

/// A live trend.
class SWTrendView : public GraphView {
public:
    SWTrendView(CProject& project, const TrendTextBlock& trend);

protected:
    void OnDraw(QPainter& painter) override;

private:
    bool m_framed;
};
