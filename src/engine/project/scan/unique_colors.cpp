#include "engine/project/scan/unique_colors.h"

#include "engine/project/model/project.h"

void AssignUniqueColors(CProject& project)
{
    project.layout.shadesTaken.clear();
    for (TripLineInfo& line : project.settings.tripLines)
        line.displayColor = GetUniqueColor(project, line.color);
    for (UserCurveInfo& curve : project.settings.userCurves)
        curve.displayColor = GetUniqueColor(project, curve.color);

    const Color noColor = PreparedAlarmLevel{}.displayColor;
    for (Channel& channel : project.channels) {
        channel.prepared.displayColor = GetUniqueColor(project, channel.settings.color);
        channel.prepared.secondDisplayColor = GetUniqueColor(project, channel.settings.color);
        for (int index = 0; index < AlarmLevelCount; ++index) {
            const AlarmLevelSettings& level = channel.settings.levels[index];
            Color& shade = channel.prepared.levels[index].displayColor;
            // Most levels are off, and writing to all of them takes long.
            if (level.enabled)
                shade = GetUniqueColor(project, level.colour);
            else if (shade != noColor)
                shade = noColor;
        }
    }
}

Color GetUniqueColor(CProject& project, Color color)
{
    return ColorVariant(color, project.layout.shadesTaken[color]++ % ColorVariantCount);
}
