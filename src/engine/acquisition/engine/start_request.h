#pragma once

#include <QUuid>

class CProject;

/// For whoever has asked for such a start.
inline constexpr char StoppedBeforeItMeasured[] = "The project has been stopped before its devices have answered.";

/// A start that may have to wait for devices which do not answer. Whoever stops its project meanwhile gives it up; a
/// later start is another. Any thread.
class StartRequest {
public:
    explicit StartRequest(const CProject& project);

    bool IsGivenUp() const;
    /// All that the project has so far.
    static void GiveUpAll(const CProject& project);

private:
    QUuid m_project;
    int m_stops; ///< until then
};
