#pragma once

#include <QStringView>

// What the user may type as an operand. It is in upper case. Any thread.

bool IsSourceOperand(QStringView text);
bool IsDestinationOperand(QStringView text);
// An item can be changed to further operands, which the controller knows. Of anything else it would make a 0, or an
// output that leads nowhere.
bool IsChangedSource(QStringView text);
bool IsChangedDestination(QStringView text);

/// Whether it names the steps in which a module runs, as in "1,4-6". The controller would run a module in every step
/// whose text names none.
bool IsStepList(QStringView text);
