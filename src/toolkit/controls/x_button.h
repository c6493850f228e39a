#pragma once

#include "common/flags.h"
#include "toolkit/controls/ui_text.h"
#include "toolkit/style/icons.h"

#include <QPushButton>

#include <cstdint>
#include <optional>

class QPainter;

enum class ButtonStyle : std::uint32_t {
    NoFrame = 0x1,         ///< Neither frame nor background.
    SolidBackground = 0x2, ///< `backgroundColour` instead of the gradient.
    Static = 0x4,          ///< Never looks pressed or focused; the image stands at the left edge.
};

/// The program's push button: gradient face, bold caption, optional image. Check boxes, radio buttons and group boxes
/// are Qt's own, drawn by the style. Call update() after changing a field of a visible button.
class XButton : public QPushButton {
public:
    /// Coordinates of SetImagePos and SetTextPos.
    static constexpr int Centred = -1;
    static constexpr int AtBottom = -2;
    /// Coordinate of CreateInParent.
    static constexpr int CentredInParent = -2;

    explicit XButton(const UiText& caption = {}, QWidget* parent = nullptr);

    /// A button outside any layout, owned by `parent`. AlignToParent keeps its distance from the right and bottom edge.
    static XButton* CreateInParent(const UiText& caption, QRect rect, QWidget& parent, int id);
    void AlignToParent();

    void SetBitmap(Icon icon, int size = 16);
    void SetBitmap(const QIcon& icon, QSize size);
    /// Shows the picture centred at the top, the caption below it. Magenta is transparent. False if it cannot be read.
    bool SetBitmapFromFile(const QString& path);
    void ClearImages();
    bool HasImage() const;

    /// These return the old value. The first two choose automatic placing, the others explicit placing.
    int SetImageMargin(int margin);
    int SetImageTextGap(int gap);
    QPoint SetImagePos(QPoint position);
    QPoint SetTextPos(QPoint position);

    /// A small triangle in the top-left corner.
    void SetCornerMark(const QColor& colour);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

    Flags<ButtonStyle> styleFlags;
    QColor backgroundColour;
    bool rounded = false;
    /// Three dots at the bottom, which replace a caption of "...".
    bool dropDownMarker = false;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QString ShownCaption() const;
    QPoint ComputeImagePos(QPoint position, QSize size) const;
    void PaintFace(QPainter& painter, QPoint offset) const;
    void PaintImage(QPainter& painter, QPoint offset) const;
    void PaintCaption(QPainter& painter, QPoint offset) const;

    bool m_autoPlace = true;
    int m_imageMargin = 4;
    int m_imageTextGap = 8;
    QPoint m_imagePos;
    QPoint m_textPos;
    std::optional<QColor> m_cornerMark;
    /// From the parent's right and bottom edge; empty when centred.
    std::optional<int> m_rightDistance;
    std::optional<int> m_bottomDistance;
};
