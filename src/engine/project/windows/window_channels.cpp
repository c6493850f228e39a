#include "engine/project/windows/window_channels.h"

#include "engine/project/model/channels/token_references.h"
#include "engine/project/windows/live_settings.h"
#include "engine/project/windows/num_view_settings.h"
#include "engine/project/windows/stat_view_settings.h"

namespace {

constexpr int NoPosition = -1;

/// An empty place stays one.
void RenumberPosition(int& position, const ChannelRenumbering& renumber)
{
    position = position < 0 ? position : renumber(position + 1) - 1;
}

} // namespace

void RenumberPositions(std::vector<int>& positions, const ChannelRenumbering& renumber)
{
    for (int& position : positions)
        RenumberPosition(position, renumber);
    std::erase(positions, NoPosition);
}

void RenumberChannels(TextViewSettings& settings, const ChannelRenumbering& renumber)
{
    RenumberPositions(settings.groupSelection, renumber);
}

void RenumberChannels(BarViewSettings& settings, const ChannelRenumbering& renumber)
{
    for (BarViewItemInfo& item : settings.items)
        item.channel = renumber(item.channel);
}

void RenumberChannels(SoloViewSettings& settings, const ChannelRenumbering& renumber)
{
    static_assert(SoloViewSettings::EmptyTile == NoPosition);
    RenumberPosition(settings.channel, renumber);
    for (int& tile : settings.tiles)
        RenumberPosition(tile, renumber);
}

void RenumberChannels(NumViewSettings& settings, const ChannelRenumbering& renumber)
{
    RenumberPositions(settings.groupSelection, renumber);
}

void RenumberChannels(StatViewSettings& settings, const ChannelRenumbering& renumber)
{
    RenumberPositions(settings.channels, renumber);
}

void RenumberChannels(GraphSettings& settings, const ChannelRenumbering& renumber)
{
    settings.xAxisChannel = renumber(settings.xAxisChannel);
    for (GraphScreenSettings& screen : settings.screens) {
        for (int& number : screen.axisChannels)
            number = renumber(number);
        RenumberPositions(screen.channels, renumber);
    }
}

void RenumberChannels(WindowHeadlines& headlines, const ChannelRenumbering& renumber)
{
    headlines.title = RewriteTokenReferences(headlines.title, renumber);
    headlines.infoBar.text = RewriteTokenReferences(headlines.infoBar.text, renumber);
}
