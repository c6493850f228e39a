#pragma once

#include <QColor>
#include <QPushButton>

#include <array>

/// Shows a colour; a click lets the user pick another.
class XColorButton : public QPushButton {
    Q_OBJECT

public:
    using CustomColours = std::array<QColor, 16>;

    explicit XColorButton(QWidget* parent = nullptr);

    QColor Colour() const { return m_colour; }
    void SetColour(const QColor& colour);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

    /// The owner's palette, which the colour dialog shows and changes. Optional.
    CustomColours* customColours = nullptr;

signals:
    /// The user has picked a colour.
    void ColourChosen(const QColor& colour);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void OnClicked();

    QColor m_colour = Qt::black;
};
