#pragma once

#include <QSplitter>

/// Two panes with a bar between them that the user drags. The panes follow when the button is released.
class SplitTracker : public QSplitter {
public:
    static constexpr int BarThickness = 5;

    /// A vertical bar has the panes left and right of it, a horizontal one above and below. Takes the panes over.
    SplitTracker(bool verticalBar, QWidget* first, QWidget* second, QWidget* parent = nullptr);

    /// Places the bar's left or top edge. It stays there when the size changes.
    void SetBar(int position);
    int BarPosition() const;

protected:
    virtual void OnDragStarted() {}
    virtual void OnDragEnded(int /*position*/) {}

    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void ApplyPosition();

    int m_position = -1;
    bool m_tracking = false;
};
