#pragma once

#include "common/strings/number_lists.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "features/scripting/script_method.h"

namespace script {

/// A date of 0 is that end of all the project's data.
inline TimeRange RangeOf(const CProject& project, OleDate from, OleDate to)
{
    const bool open = from.days == 0 || to.days == 0;
    const TimeRange all = open ? RecordedRange(project, project.settings.autoFile.IsOn()) : TimeRange();
    return {from.days == 0 ? all.first : from.Clock(), to.days == 0 ? all.last : to.Clock()};
}

/// The numbers of the project's channels that a text such as "1-3,5" names, ascending.
inline std::vector<int> ChannelsOf(const CProject& project, const QString& text)
{
    std::vector<std::uint8_t> selection;
    ParseRangeList(text, selection, project.channels.Count());
    const std::vector<unsigned> numbers = NonZeroByteIndices(selection);
    return {numbers.begin(), numbers.end()};
}

} // namespace script
