#include "features/batch/database/display_filter.h"

#include "common/strings/string_helpers.h"
#include "engine/settings/users/users.h"
#include "features/batch/database/batch_file_info.h"

#include <algorithm>

namespace {

bool Passes(const QString& patterns, const QStringList& texts)
{
    const QStringList list = patterns.split(u';', Qt::SkipEmptyParts);
    return list.isEmpty() || std::ranges::any_of(list, [&](const QString& pattern) {
               return std::ranges::any_of(
                   texts, [&](const QString& text) { return WildcardMatch(text, pattern.trimmed(), true); });
           });
}

bool PassesFolder(const BatchDisplayFilter& filter, const QString& directory)
{
    QStringList paths;
    for (const QString& level : SplitBatchDirectory(directory))
        paths += paths.isEmpty() ? level : paths.last() + u'\\' + level;
    return Passes(QString(filter.filterFolder).replace(u'/', u'\\'), paths);
}

} // namespace

QStringList SplitBatchDirectory(const QString& directory)
{
    return QString(directory).replace(u'/', u'\\').split(u'\\', Qt::SkipEmptyParts);
}

BatchViewFilter BatchViewFilter::OfLoggedInUser()
{
    const auto users = Users();
    if (!users->IsActive() || users->IsAdministratorLoggedIn())
        return BatchViewFilter({BatchDisplayFilter()});
    if (!users->session.loggedIn)
        return BatchViewFilter(std::vector<BatchDisplayFilter>(users->hasUserFilters ? 0 : 1));
    if (const UserInfo* user = users->LoggedInUser())
        return BatchViewFilter({user->filter});
    std::vector<BatchDisplayFilter> filters;
    const QStringList groups = GetLDAPUserGroups(users->session.loginName).value_or(QStringList());
    for (const LDAPGroupInfo& group : users->ldapGroups) {
        if (groups.contains(group.name, Qt::CaseInsensitive))
            filters.push_back(group.filter);
    }
    return BatchViewFilter(std::move(filters));
}

bool BatchViewFilter::ShowsDirectory(const QString& directory) const
{
    return std::ranges::any_of(m_filters, [&](const auto& filter) { return PassesFolder(filter, directory); });
}

bool BatchViewFilter::Shows(const BatchFileInfo& record) const
{
    QStringList values;
    for (const BatchFileIDInfo& identifier : record.identifiers)
        values += identifier.value;
    return std::ranges::any_of(m_filters, [&](const BatchDisplayFilter& filter) {
        return PassesFolder(filter, record.directory) && Passes(filter.filterBatchName, {record.name}) &&
               Passes(filter.filterBatch, {record.batchText}) && Passes(filter.filterBatchInfo, values);
    });
}
