#pragma once

#include <set>

class CProject;

/// Marks a project as being opened while it lives. As long as the user is asked about it, others may neither start nor
/// close it, nor open it once more. GUI thread only.
class OpeningMark {
public:
    explicit OpeningMark(const CProject& project) : m_project(&project) { marked.insert(m_project); }
    OpeningMark(const OpeningMark&) = delete;
    OpeningMark& operator=(const OpeningMark&) = delete;
    ~OpeningMark() { marked.erase(m_project); }

    static bool IsOn(const CProject& project) { return marked.contains(&project); }

private:
    static inline std::set<const CProject*> marked;

    const CProject* m_project;
};
