#pragma once

#include <QIcon>
#include <QWidget>

class XDialog;

/// The strip at the left edge of a device's dialog, with its name and picture.
class SideBanner : public QWidget {
public:
    static constexpr int Id = 0xFFF0;

    /// Makes room in the dialog's layout. The dialog owns the banner. A negative index gives a bare strip.
    static SideBanner& Init(XDialog& dialog, int deviceIndex);

    QString title;
    QIcon icon;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    using QWidget::QWidget;
};
