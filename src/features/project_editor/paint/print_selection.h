#pragma once

#include "engine/project/model/settings/grid_columns.h"

#include <cstdint>
#include <vector>

/// What the configuration printout holds.
struct PrintSelection {
    std::vector<ConfigColumn> printColumns{ConfigColumn::Number}; ///< in grid order, "#" first
    bool printBasicPage = false;
    bool printAlarmPages = false;
    bool printOutputPages = false;
    bool printOptionsPages = false;
    bool hideDeviceNames = false;
    bool hideChannelNames = false;

    /// From the list that the last settings keep, as far as the grid shows these columns.
    static PrintSelection FromStored(const std::vector<std::uint8_t>& stored,
                                     const std::vector<ConfigColumn>& columnOrder);
    std::vector<std::uint8_t> ToStored() const;
};

// The entries of that list that are no column numbers.
inline constexpr std::uint8_t PrintOptionsMark = 252;
inline constexpr std::uint8_t HideChannelNamesMark = 253;
inline constexpr std::uint8_t HideDeviceNamesMark = 254;
inline constexpr std::uint8_t PrintBasicPageMark = 255;
