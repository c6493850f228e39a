#pragma once

#include <QHash>
#include <QString>

#include <utility>
#include <vector>

class CProject;
struct AlarmHistoryListInfo;

/// Finds the channels of alarms that were read back. Channels that were inserted or removed since have given the others
/// new numbers, while the files keep those under which the alarms came.
class LoggedChannels {
public:
    explicit LoggedChannels(const CProject& project);

    /// The present number of the alarm's channel; 0 when the project has it no longer.
    int NumberNow(const AlarmHistoryListInfo& alarm);

private:
    /// Input and tag.
    using Label = std::pair<QString, QString>;

    std::vector<Label> m_labels;
    QMultiHash<Label, int> m_numbers; ///< filled once some alarm needs it
};
