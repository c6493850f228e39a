#pragma once

#include "engine/project/model/project.h"
#include "features/scripting/script_method.h"

namespace script {

/// Reads one value of a channel, such as that of the newest scan.
using ChannelReading = ScanChannelInfo (*)(const Channel&);

template <ChannelReading Read>
float ValidValueOf(Channel& channel)
{
    const ScanChannelInfo value = Read(channel);
    return value.IsValid() ? value.value : 0;
}

template <ChannelReading Read>
int StatusOf(Channel& channel)
{
    return Read(channel).status;
}

template <ChannelReading Read>
vbs::Value ValueField(CProject& project)
{
    std::vector<float> values;
    for (Channel& channel : project.channels)
        values.push_back(ValidValueOf<Read>(channel));
    return ScriptArray(values);
}

template <ChannelReading Read>
vbs::Value StatusField(CProject& project)
{
    std::vector<std::uint8_t> bytes;
    for (const Channel& channel : project.channels)
        bytes.push_back(Read(channel).status);
    return ScriptArray(bytes);
}

} // namespace script
