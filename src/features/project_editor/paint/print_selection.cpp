#include "features/project_editor/paint/print_selection.h"

#include <algorithm>

namespace {

constexpr std::pair<std::uint8_t, bool PrintSelection::*> Switches[] = {
    {static_cast<std::uint8_t>(ConfigColumn::Alarm), &PrintSelection::printAlarmPages},
    {static_cast<std::uint8_t>(ConfigColumn::Output), &PrintSelection::printOutputPages},
    {PrintBasicPageMark, &PrintSelection::printBasicPage},
    {HideDeviceNamesMark, &PrintSelection::hideDeviceNames},
    {HideChannelNamesMark, &PrintSelection::hideChannelNames},
    {PrintOptionsMark, &PrintSelection::printOptionsPages},
};

bool IsOptionalColumn(ConfigColumn column)
{
    using enum ConfigColumn;
    return column != Number && column != Alarm && column != Output && column != SavingValue && column != Options;
}

} // namespace

PrintSelection PrintSelection::FromStored(const std::vector<std::uint8_t>& stored,
                                          const std::vector<ConfigColumn>& columnOrder)
{
    const auto has = [&](auto entry) { return std::ranges::count(stored, static_cast<std::uint8_t>(entry)) > 0; };
    PrintSelection selection;
    for (const ConfigColumn column : columnOrder) {
        if (IsOptionalColumn(column) && has(column))
            selection.printColumns.push_back(column);
    }
    for (const auto& [entry, member] : Switches)
        selection.*member = has(entry);
    return selection;
}

std::vector<std::uint8_t> PrintSelection::ToStored() const
{
    std::vector<std::uint8_t> stored;
    for (const ConfigColumn column : printColumns)
        stored.push_back(static_cast<std::uint8_t>(column));
    for (const auto& [entry, member] : Switches) {
        if (this->*member)
            stored.push_back(entry);
    }
    return stored;
}
