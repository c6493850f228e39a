#pragma once

#include <QBrush>
#include <QRect>
#include <QStyle>

class QPainter;
class QStyleOption;
class QStyleOptionComboBox;
class QStyleOptionSpinBox;
class QStyleOptionTab;

// The pieces from which ToolkitStyle and the self-painting controls are drawn. Each leaves the painter as it was.

/// The dialog gradient across `rect`, top to bottom or left to right.
QBrush DialogGradient(const QRect& rect, Qt::Orientation direction = Qt::Vertical);

/// Fills the window with the dialog gradient; for its paintEvent.
void PaintDialogBackground(QWidget& window);

struct ButtonFace {
    QBrush fill;
    bool pressed = false;
    bool isDefault = false;
    bool rounded = false;
};

void PaintButtonFace(QPainter& painter, QRect rect, const ButtonFace& face);
void PaintFocusFrame(QPainter& painter, const QRect& rect);
void PaintCheckBox(QPainter& painter, const QStyleOption& option);
void PaintRadioButton(QPainter& painter, const QStyleOption& option);
void PaintGroupFrame(QPainter& painter, const QRect& rect);
/// The flat frame of an edit field, with its background.
void PaintField(QPainter& painter, const QStyleOption& option);
void PaintComboBox(QPainter& painter, const QStyleOptionComboBox& option, const QRect& arrow);
void PaintSpinBox(QPainter& painter, const QStyleOptionSpinBox& option, const QRect& up, const QRect& down);
/// Tabs above or below their page.
void PaintTab(QPainter& painter, const QStyleOptionTab& option);
void PaintTabPageFrame(QPainter& painter, const QRect& rect);
