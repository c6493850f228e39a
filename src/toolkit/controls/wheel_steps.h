#pragma once

#include <QWheelEvent>

/// Whole notches of a wheel, up being positive. Touch pads turn by small parts of one, which add up.
class WheelSteps {
public:
    int Take(const QWheelEvent& event)
    {
        m_rest += event.angleDelta().y();
        const int steps = m_rest / QWheelEvent::DefaultDeltasPerStep;
        m_rest %= QWheelEvent::DefaultDeltasPerStep;
        return steps;
    }

private:
    int m_rest = 0;
};
