#pragma once

#include <QLabel>

/// A bar with a word-wrapped text in a large font on a coloured ground, and a picture at its right edge.
class CInfoBar : public QLabel {
public:
    explicit CInfoBar(QWidget* parent = nullptr);

    void SetText(const QString& text) { setText(text); }
    void SetBkColor(const QColor& color);
    void SetTextColor(const QColor& color);
    /// False for a null picture.
    bool SetBitmap(const QPixmap& bitmap);
    void SetFont(const QString& faceName);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void SetColor(QPalette::ColorRole role, const QColor& color);

    QPixmap m_bitmap;
};
