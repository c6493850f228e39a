#include "engine/project/model/settings/grid_columns.h"

#include <algorithm>

namespace {

constexpr std::array<ConfigColumn, UserColumnCount> UserColumns{
    ConfigColumn::User1,  ConfigColumn::User2,  ConfigColumn::User3,  ConfigColumn::User4,  ConfigColumn::User5,
    ConfigColumn::User6,  ConfigColumn::User7,  ConfigColumn::User8,  ConfigColumn::User9,  ConfigColumn::User10,
    ConfigColumn::User11, ConfigColumn::User12, ConfigColumn::User13, ConfigColumn::User14, ConfigColumn::User15};

constexpr std::array<int, ConfigColumnCount> DefaultWidths{50, 104, 80, 70,  170, 200, 45, 100, 100, 50, 35, 35, 35, 35,
                                                           70, 250, 40, 130, 90,  120, 80, 80,  80,  80, 80, 60, 35, 80,
                                                           80, 80,  80, 80,  45,  40,  80, 80,  80,  80, 80, 80, 55};

// Columns that were added later have high numbers; this keeps the user columns together.
constexpr std::array<int, ConfigColumnCount> DefaultPositions{0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13,
                                                              14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 35, 36, 25,
                                                              26, 27, 28, 29, 37, 38, 30, 31, 32, 33, 34, 39, 40};

constexpr ConfigColumn LastShownByDefault = ConfigColumn::Alarm;

} // namespace

ConfigColumn ColumnOfUserColumn(int userColumn)
{
    return UserColumns.at(static_cast<std::size_t>(userColumn));
}

std::optional<int> UserColumnIndex(ConfigColumn column)
{
    const auto found = std::ranges::find(UserColumns, column);
    if (found == UserColumns.end())
        return std::nullopt;
    return static_cast<int>(found - UserColumns.begin());
}

ColumnLayout DefaultColumnLayout()
{
    ColumnLayout layout;
    for (std::size_t column = 0; column < layout.size(); ++column) {
        const bool visible = static_cast<ConfigColumn>(column) <= LastShownByDefault;
        layout[column] = {visible, DefaultWidths[column], DefaultPositions[column]};
    }
    return layout;
}
