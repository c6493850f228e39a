#pragma once

// Copies of a project and of a channel.

#include "common/flags.h"
#include "engine/project/model/channels/channel.h"

#include <cstdint>
#include <memory>

class CProject;

/// A hidden working copy with all settings, channels, variables and file names, which shares nothing with the project.
/// It has no math state until `InitMath`. GUI thread; the project may be running.
std::shared_ptr<CProject> CreateCopy(CProject& project);

enum class ChannelPart : std::uint32_t {
    Formula = 0x1,
    CompiledFormula = 0x2,
    Events = 0x4,
    AlarmLevels = 0x8,
    Outputs = 0x10,
};

/// The channel with only the chosen parts; the others are switched off or empty. Assignment copies all of it.
[[nodiscard]] Channel CopyChannel(const Channel& source, Flags<ChannelPart> parts);
