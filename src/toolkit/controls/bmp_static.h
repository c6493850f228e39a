#pragma once

#include <QPixmap>
#include <QWidget>

/// A small picture with one line of text to its right. It is as high as the picture.
class CBmpStatic : public QWidget {
public:
    explicit CBmpStatic(const QPixmap& bitmap = {}, const QString& text = {}, QWidget* parent = nullptr);

    void SetBitmap(const QPixmap& bitmap);
    void SetText(const QString& text);

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QSize BitmapSize() const { return m_bitmap.deviceIndependentSize().toSize(); }

    QPixmap m_bitmap;
    QString m_text;
};
