#include "features/value_windows/ui/solo/solo_channels.h"

#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/value_windows/ui/solo/solo_tiles.h"

#include <QStringBuilder>

#include <algorithm>

SoloChannels::SoloChannels(CProject& project, const SoloViewSettings& settings)
    : m_project(project), m_settings(settings)
{
}

void SoloChannels::Update()
{
    beginResetModel();
    m_positions.clear();
    for (const Channel* channel : SortedChannels(m_project))
        m_positions.push_back(channel->number - 1);
    endResetModel();
}

int SoloChannels::RowOf(int position) const
{
    const auto row = std::ranges::find(m_positions, position);
    return row == m_positions.end() ? -1 : static_cast<int>(row - m_positions.begin());
}

int SoloChannels::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_positions.size());
}

QVariant SoloChannels::data(const QModelIndex& index, int role) const
{
    if (!checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    const int position = m_positions[index.row()];
    if (role == Qt::UserRole)
        return position;
    const Channel* channel = role == Qt::DisplayRole ? GetChannel(m_project, position + 1) : nullptr;
    if (!channel)
        return {};
    // Not `Format`, since a key pressed in the selector searches all of them.
    constexpr int NumberWidth = 3;
    return QString(QString::number(channel->number).rightJustified(NumberWidth) % u": " % GetSourceName(*channel) %
                   u' ' % DescribeSoloChannel(*channel, m_settings.titles));
}
