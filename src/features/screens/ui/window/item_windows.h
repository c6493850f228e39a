#pragma once

#include "features/screens/paint/command.h"
#include "features/trend/ui/window/graph_view.h"
#include "toolkit/controls/small_controls.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/controls/x_tab_ctrl.h"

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

/// A script's row of tabs. It stays on its page, whose size is known only once the process window is shown.
class SWTabs : public XTabCtrl {
public:
    explicit SWTabs(QWidget& page);

    /// A length below 1 takes the rest of the page.
    void PlaceAt(const QRect& wanted);

protected:
    bool eventFilter(QObject* page, QEvent* event) override;

private:
    void FitToPage();

    QRect m_wanted;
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
