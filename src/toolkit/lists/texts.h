#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text SelectExportFile{1333, "Select export file"};
inline constexpr Text ExportFiles{1334, "Export files"};
inline constexpr Text InsertPosition{1507, "Insert position?"};
inline constexpr Text ModuleColumn{3096, "Module"};
inline constexpr Text TextColumnHeading{24002, "Text"};
inline constexpr Text AddNewItems{24003, "Add new items (position, count)"};
} // namespace text
