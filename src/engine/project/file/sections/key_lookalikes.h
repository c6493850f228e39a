#pragma once

#include <QByteArray>

/// Where a line of a user's stored text could be taken for a key line of the project file, stores its first letter as
/// an escape. Every other text keeps its bytes.
void DisguiseKeyLines(QByteArray& text);
