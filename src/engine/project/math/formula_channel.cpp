#include "engine/project/math/formula_channel.h"

#include "engine/project/model/project.h"

#include <algorithm>

namespace {

std::optional<double> IntegratorMaximumOf(const ChannelSettings& settings)
{
    return settings.type == ChannelType::Integrator ? std::optional(settings.integratorMaximum) : std::nullopt;
}

} // namespace

RecordedChannels CopyForReading(const CProject& project)
{
    const bool withColumns = project.math.usage.Has(FormulaUsage::UserColumns);
    RecordedChannels copies;
    copies.reserve(project.channels.Count());
    for (const Channel& channel : project.channels) {
        const ChannelSettings& settings = channel.settings;
        copies.push_back({.number = channel.number,
                          .deviceType = settings.deviceType,
                          .zeroCorrection = settings.zeroCorrection,
                          .hasFormula = !channel.prepared.compiledFormula.isEmpty(),
                          .zero = channel.run.zero,
                          .rawZero = channel.run.rawZero,
                          .recorded = {},
                          .integratorMaximum = IntegratorMaximumOf(settings),
                          .userColumns = {}});
        if (withColumns)
            copies.back().userColumns.assign(settings.userColumns.begin(), settings.userColumns.end());
    }
    return copies;
}

bool FormulaChannel::IsInAlarm(std::optional<int> level) const
{
    if (m_recorded) {
        // As in the measurement, where the alarms are tested after the formulas.
        const int recorded = m_recorded->recorded.previousDecoded.AlarmLevel();
        return level ? recorded == *level : recorded >= 0;
    }
    const auto& levels = m_running->run.levels;
    return level ? levels[*level].active : std::ranges::any_of(levels, &AlarmLevelState::active);
}

std::optional<double> FormulaChannel::IntegratorMaximum() const
{
    return m_recorded ? m_recorded->integratorMaximum : IntegratorMaximumOf(m_running->settings);
}

UserColumnValue FormulaChannel::UserColumn(int column) const
{
    if (!m_recorded)
        return m_running->settings.userColumns[column];
    return column < std::ssize(m_recorded->userColumns) ? m_recorded->userColumns[column] : UserColumnValue();
}
