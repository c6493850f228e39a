#pragma once

#include <QString>

/// The path itself while no such file exists, else the first free one with "[2]", "[3]"... before the extension.
QString MakeNumberedFileName(const QString& path);
