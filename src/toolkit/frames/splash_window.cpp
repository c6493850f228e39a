#include "toolkit/frames/splash_window.h"

#include "toolkit/controls/window_helpers.h"
#include "toolkit/paint/di_bitmap.h"

#include <QApplication>
#include <QImageReader>
#include <QMouseEvent>
#include <QPainter>
#include <QWindow>

CSplashWnd::CSplashWnd() : QWidget(nullptr, Qt::SplashScreen | Qt::FramelessWindowHint)
{
    m_hideTimer.setSingleShot(true);
    connect(&m_hideTimer, &QTimer::timeout, this, &CSplashWnd::Hide);
}

void CSplashWnd::Show(const QWidget* owner)
{
    if (m_shown)
        return;
    m_shown = true;
    m_picture = LoadPicture();
    if (m_picture.isNull())
        return;

    setFixedSize(m_picture.deviceIndependentSize().toSize());
    move(owner ? owner->mapToGlobal(QPoint()) : QPoint());
    CenterWindowOnMonitor(*this);
    if (owner) {
        create();
        windowHandle()->setTransientParent(owner->window()->windowHandle());
    }
    qApp->installEventFilter(this);
    show();
    // Start-up goes on without an event loop.
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
}

void CSplashWnd::Hide()
{
    m_hideTimer.stop();
    qApp->removeEventFilter(this);
    hide();
    m_picture = {};
    m_shown = false;
}

void CSplashWnd::HideAfter(std::chrono::milliseconds time)
{
    m_hideTimer.start(time);
}

QImage CSplashWnd::LoadPicture() const
{
    if (!filePath.isEmpty()) {
        CDIBitmap file;
        file.Load(filePath);
        return file.Image();
    }
    QImageReader reader(bitmapResource);
    reader.setScaledSize(reader.size() * devicePixelRatio());
    QImage picture = reader.read();
    picture.setDevicePixelRatio(devicePixelRatio());
    return picture;
}

bool CSplashWnd::eventFilter(QObject* /*watched*/, QEvent* event)
{
    const bool click = event->type() == QEvent::MouseButtonPress && !clicksDoNotClose;
    if (!filterEnabled || !(click || event->type() == QEvent::KeyPress))
        return false;
    Hide();
    return click;
}

void CSplashWnd::mousePressEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        Hide();
}

void CSplashWnd::paintEvent(QPaintEvent* /*event*/)
{
    QPainter painter(this);
    painter.drawImage(0, 0, m_picture);
    painter.drawText(QRect(textPosition, size()), Qt::TextSingleLine, overlayText);
}
