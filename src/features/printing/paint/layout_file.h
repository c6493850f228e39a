#pragma once

// The ".ply" file. Any thread.

#include "features/printing/paint/layout.h"

#include <optional>

/// Nothing for a file that is missing or damaged. The user is told of damage unless `quiet`; the log always.
std::optional<Layout> LoadLayout(const QString& path, bool quiet = false);

/// Embeds what the picture files now hold, and writes the audit record. A failure leaves the old file as it was.
[[nodiscard]] bool SaveLayout(const QString& path, const Layout& layout);
