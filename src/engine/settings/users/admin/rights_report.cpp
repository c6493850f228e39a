#include "engine/settings/users/admin/rights_report.h"

#include "common/format.h"
#include "common/texts.h"
#include "engine/project/runtime/runtime_support.h"

#include <algorithm>

namespace {

using Setting = RightsReportEntry::Setting;

/// The place of a user's group among his settings, and among the columns of the table.
constexpr int GroupSetting = 1;
constexpr int GroupColumn = 4;

Setting LevelSetting(SecurityLevel level)
{
    const char* value = level == SecurityLevel::SECURITY_OWN_PROJECTS ? "Access rights only for own projects"
                        : level == SecurityLevel::SECURITY_GROUP_PROJECTS
                            ? "Access rights for all projects of same group"
                            : "Access rights for all projects";
    return {"Security level", value};
}

RightsReportEntry MakeEntry(const QString& name, std::vector<Setting> settings, const BatchDisplayFilter& filter,
                            const std::vector<Right>& rights, RightsScope scope)
{
    RightsReportEntry entry{name, {}, {}};
    if (scope == RightsScope::UsersOnly)
        return entry;
    entry.settings = std::move(settings);
    entry.settings.insert(entry.settings.end(), {{"Batch filter: Folder", filter.filterFolder},
                                                 {"Batch filter: Batch name", filter.filterBatchName},
                                                 {"Batch filter: Batch", filter.filterBatch},
                                                 {"Batch filter: Batch info", filter.filterBatchInfo}});
    for (const Right right : rights) {
        if (const UserRightsNameInfo* known = FindRightName(right); known && scope == RightsScope::All)
            entry.rights.push_back(*known);
    }
    return entry;
}

QString FormatHeader(const QString& nameLabel, const RightsReportEntry& entry)
{
    QString line = nameLabel + ':';
    for (const Setting& setting : entry.settings)
        line += ';' + setting.label + ':';
    return line + '\n';
}

QString FormatRow(const RightsReportEntry& entry)
{
    QString line = entry.name;
    for (const Setting& setting : entry.settings)
        line += ';' + setting.value;
    return line + '\n';
}

QString FormatBlock(const RightsReportEntry& entry)
{
    QString block = entry.name + ":\n";
    for (const Setting& setting : entry.settings)
        block += Format("%s:;%s\n", setting.label, setting.value);
    for (const UserRightsNameInfo& right : entry.rights)
        block += Format("%s;%s\n", right.path, right.name);
    return block + '\n';
}

template <class Record>
QString FormatRecords(const std::vector<Record>& records, const QString& nameLabel, RightsScope scope)
{
    QString text;
    for (const Record& record : records) {
        RightsReportEntry entry = MakeReportEntry(record, scope);
        if (scope == RightsScope::Settings && std::is_same_v<Record, UserInfo>) {
            const auto first = entry.settings.begin();
            std::rotate(first + GroupSetting, first + GroupSetting + 1, first + GroupColumn + 1);
        }
        if (scope == RightsScope::Settings && text.isEmpty())
            text = FormatHeader(nameLabel, entry);
        text += scope == RightsScope::All ? FormatBlock(entry) : FormatRow(entry);
    }
    return text;
}

} // namespace

RightsReportEntry MakeReportEntry(const UserInfo& user, RightsScope scope)
{
    using enum UserFlag;
    return MakeEntry(
        user.loginName,
        {{"User-ID", user.userId},
         {LoadResourceText(text::Group), GroupPathToText(user.groupPath)},
         {LoadResourceText(text::Comment), user.comment},
         {"User must change password at next login", OnOffText(user.flags.Has(USER_MUST_CHANGE_PASSWORD))},
         {"User cannot change password", OnOffText(user.flags.Has(USER_CANNOT_CHANGE_PASSWORD))},
         LevelSetting(user.securityLevel),
         {"Account is deactivated", OnOffText(user.flags.Has(USER_DEACTIVATED))},
         {"Account expires", user.accountExpires ? Format("After %d days", user.accountExpiryDays) : "Never"}},
        user.filter, user.rights, scope);
}

RightsReportEntry MakeReportEntry(const LDAPGroupInfo& group, RightsScope scope)
{
    return MakeEntry(group.name, {LevelSetting(group.securityLevel)}, group.filter, group.rights, scope);
}

QString FormatRightsExport(const RightsSelection& selection, RightsScope scope)
{
    return FormatRecords(selection.users, "User", scope) +
           FormatRecords(selection.ldapGroups, LoadResourceText(text::Group), scope);
}
