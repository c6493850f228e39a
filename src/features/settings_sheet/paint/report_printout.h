#pragma once

#include <QStringList>

class ConfigPageLayout;
class QPagedPaintDevice;

/// Prints the lines into the layout's output frames. False when the device failed or a frame holds no line.
bool PrintReport(QPagedPaintDevice& device, const QStringList& lines, ConfigPageLayout& layout);
