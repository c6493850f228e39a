#include "engine/project/model/settings/grid_columns.h"

#include <algorithm>

namespace {

constexpr std::array<ConfigColumn, UserColumnCount> UserColumns{
    ConfigColumn::User1,  ConfigColumn::User2,  ConfigColumn::User3,  ConfigColumn::User4,  ConfigColumn::User5,
    ConfigColumn::User6,  ConfigColumn::User7,  ConfigColumn::User8,  ConfigColumn::User9,  ConfigColumn::User10,
    ConfigColumn::User11, ConfigColumn::User12, ConfigColumn::User13, ConfigColumn::User14, ConfigColumn::User15};

constexpr int UsualWidth = 80;

constexpr std::pair<ConfigColumn, int> OtherWidths[] = {
    {ConfigColumn::Number, 50},     {ConfigColumn::Device, 104},     {ConfigColumn::Unit, 70},
    {ConfigColumn::Tag, 170},       {ConfigColumn::Comment, 200},    {ConfigColumn::Color, 45},
    {ConfigColumn::YMin, 100},      {ConfigColumn::YMax, 100},       {ConfigColumn::Decimals, 50},
    {ConfigColumn::Text, 35},       {ConfigColumn::Graphic, 35},     {ConfigColumn::Digital, 35},
    {ConfigColumn::Export, 35},     {ConfigColumn::Marker, 70},      {ConfigColumn::Formula, 250},
    {ConfigColumn::MathOn, 40},     {ConfigColumn::Alarm, 130},      {ConfigColumn::ZeroCorrection, 90},
    {ConfigColumn::Output, 120},    {ConfigColumn::DataMode, 60},    {ConfigColumn::Logarithmic, 35},
    {ConfigColumn::SavingType, 45}, {ConfigColumn::SavingValue, 40}, {ConfigColumn::LineWidth, 55}};

constexpr ConfigColumn LastShownByDefault = ConfigColumn::Alarm;

int DefaultWidth(ConfigColumn column)
{
    const auto* found = std::ranges::find(OtherWidths, column, &std::pair<ConfigColumn, int>::first);
    return found == std::end(OtherWidths) ? UsualWidth : found->second;
}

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
    std::array<ConfigColumn, ConfigColumnCount> order;
    for (int column = 0; column < ConfigColumnCount; ++column)
        order[column] = static_cast<ConfigColumn>(column);
    // Columns that were added later have high numbers; this keeps the user columns together.
    std::ranges::stable_partition(std::ranges::find(order, UserColumns.front()), order.end(),
                                  [](ConfigColumn column) { return UserColumnIndex(column).has_value(); });
    ColumnLayout layout;
    for (int position = 0; position < ConfigColumnCount; ++position) {
        const ConfigColumn column = order[position];
        layout[static_cast<int>(column)] = {column <= LastShownByDefault, DefaultWidth(column), position};
    }
    return layout;
}
