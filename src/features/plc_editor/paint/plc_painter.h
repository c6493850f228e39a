#pragma once

#include "features/plc_editor/plc_editor.h"

class QFont;
class QPainter;

/// Of the operands, the comments and the names of the blocks.
const QFont& PLCFont();

/// The module that the editor shows, with its selection; of it what lies in the visible rectangle.
void DrawPLCModule(QPainter& painter, const PLCEditor& editor, const Rect& visible);
