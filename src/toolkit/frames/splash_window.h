#pragma once

#include <QImage>
#include <QTimer>
#include <QWidget>

#include <chrono>

/// A borderless window that shows one picture in the middle of its monitor. A click closes it. Set the fields, then
/// Show(). GUI thread only.
class CSplashWnd : public QWidget {
public:
    CSplashWnd();

    /// Does nothing while it is shown. A picture that cannot be loaded gives no window.
    void Show(const QWidget* owner = nullptr);
    void Hide();
    void HideAfter(std::chrono::milliseconds time);
    /// True from Show() to Hide().
    bool IsShown() const { return m_shown; }

    QString bitmapResource = ":/pictures/splash.svg";
    QString filePath; ///< Takes the place of the resource when it is set.
    QString overlayText;
    QPoint textPosition;
    /// Any key or, unless `clicksDoNotClose`, any click in the program closes the window.
    bool filterEnabled = false;
    bool clicksDoNotClose = false;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QImage LoadPicture() const;

    QImage m_picture;
    QTimer m_hideTimer;
    bool m_shown = false;
};
