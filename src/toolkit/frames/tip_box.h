#pragma once

#include <QPointer>
#include <QRect>
#include <QString>
#include <QWidget>

/// A small box of text lines on a view, 20 pixels below a point. GUI thread only.
class TipBox {
public:
    TipBox() = default;
    TipBox(const TipBox&) = delete;
    TipBox& operator=(const TipBox&) = delete;
    ~TipBox();

    /// A box that is shown stays as it is: Hide() it before showing another.
    void Show(QWidget& window, int x, int y, const QString& text);
    void Hide();

    bool IsShown() const;
    /// In the window's coordinates; empty while hidden.
    QRect BoxRect() const;

private:
    QPointer<QWidget> m_box;
};
