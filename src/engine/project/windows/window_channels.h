#pragma once

#include "engine/project/model/channels/formula_references.h"

#include <vector>

struct BarViewSettings;
struct GraphSettings;
struct NumViewSettings;
struct SoloViewSettings;
struct StatViewSettings;
struct TextViewSettings;
struct WindowHeadlines;

// Windows name the channels that they show by number. These let them go on showing the same ones when channels were
// inserted or removed. A removed one, whose new number is 0, leaves an empty place.

/// Of channels by 0-based position. A removed one drops out.
void RenumberPositions(std::vector<int>& positions, const ChannelRenumbering& renumber);

void RenumberChannels(TextViewSettings& settings, const ChannelRenumbering& renumber);
void RenumberChannels(BarViewSettings& settings, const ChannelRenumbering& renumber);
void RenumberChannels(SoloViewSettings& settings, const ChannelRenumbering& renumber);
void RenumberChannels(NumViewSettings& settings, const ChannelRenumbering& renumber);
void RenumberChannels(StatViewSettings& settings, const ChannelRenumbering& renumber);
void RenumberChannels(GraphSettings& settings, const ChannelRenumbering& renumber);
/// In their tokens.
void RenumberChannels(WindowHeadlines& headlines, const ChannelRenumbering& renumber);
