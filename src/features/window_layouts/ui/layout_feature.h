#pragma once

#include <memory>

class QString;
struct LayoutShowing;

/// Connects `WindowLayouts` for as long as the result lives. GUI thread only.
std::shared_ptr<void> RegisterWindowLayouts();

/// As `WindowLayouts::ShowWindowLayout`, with all that a showing can say. It must name a project.
bool ShowWindowLayout(const QString& reference, const LayoutShowing& showing);
