#pragma once

#include <QStringView>

// What the user may type as an operand. It is in upper case. Any thread.

bool IsSourceOperand(QStringView text);
bool IsDestinationOperand(QStringView text);
