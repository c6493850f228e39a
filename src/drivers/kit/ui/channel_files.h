#pragma once

// Lists of channels as text files, which users exchange with other tools. GUI thread.

#include "engine/settings/files/file_selection.h"

#include <QByteArray>

/// Asks in the folder of imports or exports; empty when the user cancels.
QString SelectChannelFile(FileUse use);

// A failure is shown.

/// In the form of `ToStoredText`, also where an editor has saved the file in UTF-8.
std::optional<QByteArray> ReadChannelFile(const QString& path);
void WriteChannelFile(const QString& path, const QByteArray& content);
