#pragma once

#include <QWidget>

/// A small looping picture that says the program is at work.
class BusyAnimation : public QWidget {
public:
    enum class Kind {
        Wheel = 1,
        Search = 2,
        Transfer = 3, ///< 150 pixels wider than the others
        Clock = 4,
    };

    explicit BusyAnimation(Kind kind, QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    Kind m_kind;
    int m_frame = 0;
};
