#pragma once

#include <QPainter>
#include <QPixmap>
#include <QWidget>

#include <cmath>
#include <functional>
#include <utility>

/// What a live view shows beside the values: names, scales and headings take longer to draw than what a scan changes.
/// So a picture of them is kept while `Content`, which says all that is in it, stays the same. GUI thread only.
template <class Content>
class KeptPicture {
public:
    /// Covers the view. `draw` makes the picture.
    template <class Draw>
    void Show(QPainter& painter, const QWidget& view, Content content, Draw draw)
    {
        const double pixelRatio = view.devicePixelRatioF();
        // With fractions of pixels, texts must be rounded to the same ones as the values beside them.
        const QPointF origin = painter.deviceTransform().map(QPointF());
        const QPointF shift(origin.x() - std::floor(origin.x()), origin.y() - std::floor(origin.y()));
        const QSize pixels = view.size() * pixelRatio + QSize(1, 1);
        if (m_picture.size() != pixels || m_picture.devicePixelRatio() != pixelRatio || m_shift != shift ||
            m_content != content) {
            m_content = std::move(content);
            m_shift = shift;
            m_picture = QPixmap(pixels);
            m_picture.setDevicePixelRatio(pixelRatio);
            // Only what is drawn on a widget gets texts that are as smooth as the values beside them.
            struct Canvas : QWidget {
                void paintEvent(QPaintEvent* /*event*/) override { paint(*this); }
                std::function<void(QWidget&)> paint;
            } canvas;
            canvas.paint = [&](QWidget& widget) {
                QPainter picture(&widget);
                picture.translate(shift / pixelRatio);
                draw(picture, m_content);
            };
            canvas.resize(view.size() + QSize(1, 1));
            canvas.render(&m_picture, {}, {}, {});
        }
        painter.drawPixmap(-shift / pixelRatio, m_picture);
    }

private:
    QPixmap m_picture;
    QPointF m_shift; ///< in pixels of the device
    Content m_content = {};
};
