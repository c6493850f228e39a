#pragma once

#include "features/project_editor/config_session.h"

/// The search through all texts of the channels, with wildcards and without regard to case. GUI thread.
class ChannelSearch {
public:
    /// Begins at the first marked channel. Gives the position of the hit.
    std::optional<int> Find(const ConfigSession& session, const QString& pattern);
    /// The newest text again, from behind the last hit and then from the top.
    std::optional<int> FindNext(const ConfigSession& session);

    /// Newest first, each text once.
    const QStringList& History() const { return m_searchHistory; }

private:
    std::optional<int> FindFrom(const ConfigSession& session, int position);

    QStringList m_searchHistory;
    int m_lastFoundChannel = 0;
};
