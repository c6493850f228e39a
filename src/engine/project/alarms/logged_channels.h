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
    /// The input, and the tag or, without one, the comment. All math channels have the same input.
    using Label = std::pair<QString, QString>;

    static Label MakeLabel(QString input, const QString& tag, const QString& comment);

    std::vector<Label> m_labels;
    std::vector<QString> m_comments;
    // Ascending; filled once some alarm needs them.
    QHash<Label, std::vector<int>> m_numbers;
    QHash<Label, std::vector<int>> m_numbersByComment; ///< also of those with a tag
};
