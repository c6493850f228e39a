#pragma once

// What the database window shows to a user. Any thread.

#include "engine/settings/users/user_records.h"

struct BatchFileInfo;

/// The filters of the logged-in user: his own, or those of his directory groups, of which one must let a batch pass.
/// Each text is a list of wildcard patterns with ';' between them; an empty text lets everything pass.
class BatchViewFilter {
public:
    explicit BatchViewFilter(std::vector<BatchDisplayFilter> filters) : m_filters(std::move(filters)) {}
    static BatchViewFilter OfLoggedInUser();

    /// A pattern for a directory also holds for those below it.
    bool ShowsDirectory(const QString& directory) const;
    bool Shows(const BatchFileInfo& record) const;

private:
    std::vector<BatchDisplayFilter> m_filters;
};

/// The levels of a directory of the database's tree.
QStringList SplitBatchDirectory(const QString& directory);
