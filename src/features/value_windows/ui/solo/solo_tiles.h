#pragma once

// One tile of a solo window. GUI thread.

#include "engine/project/model/channels/channel_value.h"
#include "engine/project/windows/live_settings.h"

#include <QRect>

class CProject;
class QPainter;
struct Channel;

/// The tag and the comment, as far as they are wanted.
QString DescribeSoloChannel(const Channel& channel, Flags<TileTitle> titles);

/// The value as a number or a dial, with the names of its active alarms. One of several tiles has a title and a border.
void DrawSoloTile(QPainter& painter, const QRect& tile, const SoloViewSettings& settings, const CProject& project,
                  const Channel& channel, ScanChannelInfo info);
