#include "features/thermal/paint/overlay_commands.h"

#include "common/connector.h"
#include "common/numbers/number_scanner.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/thermal/thermo_view_settings.h"

#include <QStringList>

#include <array>

namespace {

/// Missing numbers are 0.
template <std::size_t Count>
std::array<int, Count> LeadingNumbers(const QString& line)
{
    const QStringList fields = line.split(u',');
    std::array<int, Count> numbers{};
    for (std::size_t field = 0; field < Count; ++field)
        numbers[field] = LeadingInt(fields.value(static_cast<qsizetype>(field)));
    return numbers;
}

} // namespace

std::optional<OverlayCommands> ParseOverlayCommands(const QString& text)
{
    if (text.isEmpty())
        return std::nullopt;
    QStringList lines = text.split(u'\n');
    for (QString& line : lines)
        line.remove(u'\r');
    const auto [left, top, right, bottom, refresh] = LeadingNumbers<5>(lines.front());
    OverlayCommands commands{.margins = {std::max(left, 0), std::max(top, 0), std::max(right, 0), std::max(bottom, 0)},
                             .refreshSeconds = std::max(refresh, 0)};
    for (qsizetype line = 1; line + 1 < lines.size(); line += 2) {
        const auto [x, y] = LeadingNumbers<2>(lines[line]);
        commands.items.push_back({x, y, lines[line + 1]});
    }
    return commands;
}

std::optional<OverlayCommands> ReadOverlayCommands(const ThermoViewSettings& settings, bool printing)
{
    const std::array numbers{settings.deviceType, settings.deviceSpecifier, static_cast<int>(printing)};
    return ParseOverlayCommands(Connected<PluginHooks>().DLLTVDrawCmd(numbers).value_or(QString()));
}
