#pragma once

#include "common/text.h"

#include <QStringList>
#include <optional>

/// Asks for the path of a project to be written, until it is none that is open or that the user may not overwrite.
/// Empty when cancelled. GUI thread.
QString SelectProjectFileToSave(std::optional<Text> title = {}, const QString& initialName = {});

/// The same question for a path that was made out of the chosen one. GUI thread.
bool ConfirmProjectFileToSave(const QString& path);

/// Whether the user may write over the project with this path, if there is one; he is told when he may not. GUI thread.
bool MayReplaceProject(const QString& path);

/// What is at `path` goes before the new project with so many bytes of data is written. Asks first when the disk seems
/// to have no room for that. GUI thread.
bool ConfirmRoomFor(double bytes, const QString& path);
double TotalSize(const QStringList& files);
