#pragma once

#include <QAbstractButton>

/// One of the tiny buttons that choose the curve of a value axis. GUI thread only.
class AxisButton : public QAbstractButton {
public:
    enum class Sign {
        Up,
        Down,
        List
    };

    AxisButton(Sign sign, QWidget* parent);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Sign m_sign;
};
