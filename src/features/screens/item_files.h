#pragma once

#include "engine/project/model/settings/screen_design.h"

#include <optional>

// The pictures and videos of the items, which the project file keeps so that their sources may go.

/// In the order of `embeddedData`.
QStringList FileNamesOf(const SWItemInfo& item);
/// Empty when the item holds no copy of that file.
QByteArray EmbeddedFileOf(const SWItemInfo& item, int index);

/// After an item was edited: each file whose name it had before keeps its copy, and the others have none.
void KeepEmbeddedFiles(SWItemInfo& edited, const SWItemInfo& before);
/// The first file that neither exists nor is embedded.
std::optional<QString> FindMissingFile(const SWItemInfo& item);
/// Takes the present content of each file. One that cannot be read keeps the copy that it has.
void EmbedFiles(SWItemInfo& item);
