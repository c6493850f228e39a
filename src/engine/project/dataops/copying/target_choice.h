#pragma once

#include "common/text.h"

#include <QString>
#include <optional>

/// Asks for the path of a project to be written, until it is none that is open or that the user may not overwrite.
/// Empty when cancelled. GUI thread.
QString SelectProjectFileToSave(std::optional<Text> title = {}, const QString& initialName = {});

/// Whether the user may write over the project with this path, if there is one; he is told when he may not. GUI thread.
bool MayReplaceProject(const QString& path);
