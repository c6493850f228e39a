#pragma once

#include <QMargins>
#include <QString>

#include <optional>
#include <vector>

struct ThermoViewSettings;

/// A text of the user's library on a thermal image.
struct TVDrawCmdItemInfo {
    int x = 0; ///< negative: counted from the right edge
    int y = 0; ///< negative: counted from the bottom edge
    QString text;
};

struct OverlayCommands {
    QMargins margins;       ///< which the image leaves free
    int refreshSeconds = 0; ///< how often to ask again; 0 for never
    std::vector<TVDrawCmdItemInfo> items;
};

std::optional<OverlayCommands> ParseOverlayCommands(const QString& text);

/// Asks the user's library; nothing without one, or when it has nothing to say. GUI thread.
std::optional<OverlayCommands> ReadOverlayCommands(const ThermoViewSettings& settings, bool printing);
