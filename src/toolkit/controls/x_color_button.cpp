#include "toolkit/controls/x_color_button.h"

#include "toolkit/dialogs/qt_dialogs.h"
#include "toolkit/style/control_colours.h"
#include "toolkit/style/control_look.h"

#include <QColorDialog>
#include <QPainter>

XColorButton::XColorButton(QWidget* parent) : QPushButton(parent)
{
    setAutoDefault(false);
    connect(this, &QPushButton::clicked, this, &XColorButton::OnClicked);
}

void XColorButton::SetColour(const QColor& colour)
{
    m_colour = colour;
    update();
}

QSize XColorButton::sizeHint() const
{
    const int line = fontMetrics().height();
    return {4 * line, line * 3 / 2};
}

QSize XColorButton::minimumSizeHint() const
{
    return sizeHint();
}

void XColorButton::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    const QRect face = rect().adjusted(1, 1, -1, -1);
    painter.fillRect(face, m_colour);
    if (!isEnabled())
        painter.fillRect(face, QBrush(DisabledBackgroundColour, Qt::Dense4Pattern));
    if (hasFocus() && window()->testAttribute(Qt::WA_KeyboardFocusChange))
        PaintFocusFrame(painter, rect());
}

void XColorButton::OnClicked()
{
    const int customCount = customColours ? std::min<int>(customColours->size(), QColorDialog::customCount()) : 0;
    for (int index = 0; index < customCount; ++index)
        QColorDialog::setCustomColor(index, (*customColours)[index].isValid() ? (*customColours)[index] : Qt::white);

    // Qt's own dialog, as the desktop's may have no custom colours.
    QColorDialog dialog(window());
    dialog.setOption(QColorDialog::DontUseNativeDialog);
    dialog.setCurrentColor(m_colour);
    AdoptQtDialog(dialog);
    dialog.exec();
    const QColor chosen = dialog.selectedColor();
    for (int index = 0; index < customCount; ++index)
        (*customColours)[index] = QColorDialog::customColor(index);
    if (!chosen.isValid())
        return;
    SetColour(chosen);
    emit ColourChosen(chosen);
}
