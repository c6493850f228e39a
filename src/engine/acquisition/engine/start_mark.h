#pragma once

#include <set>

class CProject;

/// Marks a project as being started while it lives. Windows and clients are served while its devices are prepared, and
/// may ask to start it, too. GUI thread only.
class StartMark {
public:
    explicit StartMark(const CProject& project) : m_project(&project), m_isFirst(marked.insert(m_project).second) {}
    StartMark(const StartMark&) = delete;
    StartMark& operator=(const StartMark&) = delete;
    ~StartMark()
    {
        if (m_isFirst)
            marked.erase(m_project);
    }

    /// False when it was being started already, which is all that a temporary mark asks.
    explicit operator bool() const { return m_isFirst; }

private:
    static inline std::set<const CProject*> marked;

    const CProject* m_project;
    bool m_isFirst;
};
