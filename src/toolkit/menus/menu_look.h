#pragma once

#include "engine/settings/program/menu_style.h"

#include <QSize>
#include <QStyle>

#include <optional>

class QPainter;
class QStyleOption;

/// Call once at start-up, before the first menu is made. Off leaves menus to the base style; Zelk adds a font.
void SetMenuStyle(MenuStyle style);
MenuStyle CurrentMenuStyle();

// The look of menus and toolbars. The program's style calls each of these first and falls back on its base style when
// the answer is false or empty. GUI thread only.

bool DrawMenuControl(QStyle::ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget);
bool DrawMenuPrimitive(QStyle::PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget);
std::optional<QSize> MenuSizeFromContents(QStyle::ContentsType type, const QStyleOption* option, const QSize& contents,
                                          const QWidget* widget);
std::optional<int> MenuPixelMetric(QStyle::PixelMetric metric, const QWidget* widget);
