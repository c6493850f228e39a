#include "engine/settings/users/user_file_format.h"

#include "common/files/text_cursor.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/strings/string_lists.h"
#include "engine/settings/stored_lines.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr char FileKey[] = "LOGINUSERS:";
constexpr char MembersEnd[] = "-1";
constexpr char GroupEnd[] = "#USERGROUPEND";
constexpr char DirectoryGroupsKey[] = "\001LDAPGROUPS:";
constexpr char HistoryEnd[] = "#~END";
constexpr char LineEnd[] = "\r\n";

constexpr int MaxInadmissiblePasswordLength = 100;
constexpr int DirectoryRightDigits = 4;
constexpr int SpareDirectoryGroupLines = 3;
/// Far beyond any real tree, and well within the stack.
constexpr int MaxGroupDepth = 200;

bool IsGroupEnd(QStringView line)
{
    return SameName(line, QString(GroupEnd));
}

QByteArray PlainLine(const QString& text)
{
    return OneLine(text) + LineEnd;
}

QByteArray ScrambledLine(const QString& text)
{
    return ScrambleToHex(text) + LineEnd;
}

std::uint32_t LowSeconds(TimeValue time)
{
    constexpr double Modulus = 4294967296.0;
    return std::isfinite(time) ? static_cast<std::uint32_t>(static_cast<std::int64_t>(std::fmod(time, Modulus))) : 0;
}

QByteArray FormatRights(const std::vector<Right>& rights)
{
    QByteArray lines;
    for (const Right right : rights)
        lines += FormatBytes("%04x\r\n", right);
    return lines;
}

QByteArray FormatFilter(const BatchDisplayFilter& filter)
{
    return PlainLine(filter.filterFolder) + PlainLine(filter.filterBatchName) + PlainLine(filter.filterBatch) +
           PlainLine(filter.filterBatchInfo);
}

QByteArray FormatUser(const UserInfo& user)
{
    QByteArray lines = ScrambledLine(user.loginName) + ScrambledLine(user.userId) + ScrambledLine(user.password);
    lines += PlainLine(user.comment);
    lines +=
        FormatBytes("%x,%x,%x,%d,%d,%d\r\n", user.flags.Raw(), LowSeconds(user.passwordChangedTime),
                    LowSeconds(user.activatedTime), user.accountExpires, user.accountExpiryDays, user.securityLevel);
    lines += FormatBytes("%d\r\n", user.rights.size()) + FormatRights(user.rights);
    lines += FormatBytes("%lf,%lf,0,0,0,0,0\r\n", user.passwordChangedTime, user.activatedTime);
    return lines + FormatFilter(user.filter) + LineEnd;
}

QByteArray FormatGroup(const UserGroupNode& group, std::vector<UserInfo>& users)
{
    QByteArray lines = PlainLine(group.name.left(UserGroupNode::MaxNameLength));
    for (const QString& member : group.members) {
        const auto user =
            std::ranges::find_if(users, [&](const UserInfo& each) { return SameName(each.loginName, member); });
        if (user == users.end())
            continue;
        user->groupName = group.name;
        lines += FormatUser(*user);
    }
    lines += PlainLine(MembersEnd);
    for (const UserGroupNode& subGroup : group.subGroups)
        lines += FormatGroup(subGroup, users);
    return lines + PlainLine(GroupEnd);
}

QString DirectoryLine(const UserAdminSettings& settings)
{
    QStringList fields = {settings.ldapServer};
    for (const AdministratorSlot& slot : settings.administrators)
        fields += slot.ldapLogin;
    fields += {Format("%d,%d,0,0", settings.ldapPort, settings.ldapUseSpecialAccount), settings.ldapAccountLogin,
               settings.ldapAccountPassword, settings.ldapBaseDn, settings.ldapDomain};
    return fields.replaceInStrings("\t", " ").join('\t');
}

QByteArray FormatSettings(const UserAdminSettings& s, bool hasGroups)
{
    QByteArray lines =
        FormatBytes("%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0\r\n", s.minPasswordLength, s.passwordRenewal,
                    s.passwordRenewalDays, s.autoLogout, s.autoLogoutSeconds, s.adminLogToFile, s.adminLogToEmail,
                    hasGroups, s.keptFlag, s.disableUserOnFailedLogins, s.administrators.size(),
                    s.inadmissiblePasswords.size(), s.loginOptions.Raw());
    lines += PlainLine(s.adminEmailAddress);
    for (const AdministratorSlot& slot : s.administrators)
        lines += ScrambledLine(slot.password) + ScrambledLine(slot.userId);
    for (const QString& password : s.inadmissiblePasswords)
        lines += ScrambledLine(password.left(MaxInadmissiblePasswordLength));
    return lines + PlainLine(FormatGuid(s.administrationGuid)) + ScrambledLine(DirectoryLine(s)) + LineEnd;
}

QByteArray FormatDirectoryGroups(const std::vector<LDAPGroupInfo>& groups)
{
    QByteArray lines = PlainLine(DirectoryGroupsKey) + FormatBytes("%d,0,0,0\r\n", groups.size());
    for (const LDAPGroupInfo& group : groups) {
        lines += FormatStored("%s\n%d,%d,0,0\r\n", OneLine(group.name), group.securityLevel, group.rights.size());
        lines += FormatRights(group.rights) + FormatFilter(group.filter);
        lines += QByteArray(LineEnd).repeated(SpareDirectoryGroupLines);
    }
    return lines;
}

/// Reads whole lines, however long, and notices when one is asked for beyond the end.
class UserFileParser {
public:
    UserFileParser(QByteArrayView text, UserFileContent& content) : m_cursor(text), m_content(content) {}

    bool Parse()
    {
        if (!Line().startsWith(FileKey))
            return false;
        m_content.users.clear();
        m_content.userGroupRoot.reset();
        m_content.ldapGroups.clear();
        const bool hasGroups = ReadSettings(m_content.settings);
        if (hasGroups && !m_damaged)
            ReadGroupTree();
        ReadDirectoryGroups();
        if (m_damaged)
            WriteLogLine("ReadUserFile");
        return !m_damaged;
    }

private:
    QByteArray Line()
    {
        m_damaged = m_damaged || m_cursor.AtEnd();
        return m_cursor.TakeLine();
    }

    QString Plain() { return FromStoredText(Line()); }
    QString Scrambled() { return UnscrambleFromHex(Line()); }

    /// Tells whether a group tree follows.
    bool ReadSettings(UserAdminSettings& s)
    {
        bool hasGroups = false;
        int slotCount = 0;
        int passwordCount = 0;
        std::uint32_t options = s.loginOptions.Raw();
        ScanNumbers(Line(), s.minPasswordLength, s.passwordRenewal, s.passwordRenewalDays, s.autoLogout,
                    s.autoLogoutSeconds, s.adminLogToFile, s.adminLogToEmail, hasGroups, s.keptFlag,
                    s.disableUserOnFailedLogins, slotCount, passwordCount, options);
        s.loginOptions = Flags<LoginOption>::FromRaw(options);
        s.autoLogoutSeconds = std::max(s.autoLogoutSeconds, UserAdminSettings::MinAutoLogoutSeconds);
        slotCount = std::max(slotCount, 1);

        s.adminEmailAddress = Plain();
        WriteTrace("Users: ++++++++++++++++++++++++++++++++++\n");
        for (int index = 0; index < slotCount && !m_damaged; ++index) {
            AdministratorSlot surplus;
            AdministratorSlot& slot = index < AdministratorSlotCount ? s.administrators[index] : surplus;
            slot.password = Scrambled();
            slot.userId = Scrambled();
        }
        s.inadmissiblePasswords.clear();
        for (; passwordCount > 0 && !m_damaged; --passwordCount)
            s.inadmissiblePasswords += Scrambled();

        // Older files leave these lines empty, or end before them.
        if (const QString guid = m_cursor.TakeText(); !guid.isEmpty())
            s.administrationGuid = ParseGuid(guid);
        if (const QByteArray line = m_cursor.TakeLine(); !line.isEmpty())
            ReadDirectoryLine(SplitString(UnscrambleFromHex(line), '\t', true), slotCount, s);
        m_cursor.SkipLine();
        return hasGroups;
    }

    void ReadDirectoryLine(QStringList fields, int slotCount, UserAdminSettings& s)
    {
        const auto take = [&fields](QString& field) {
            if (fields.isEmpty())
                return false;
            field = fields.takeFirst();
            return true;
        };
        take(s.ldapServer);
        for (int index = 0; index < slotCount && !fields.isEmpty(); ++index) {
            QString surplus;
            take(index < AdministratorSlotCount ? s.administrators[index].ldapLogin : surplus);
        }
        QString numbers;
        if (!take(numbers) || (numbers.isEmpty() && fields.isEmpty()))
            return;
        ScanNumbers(ToCodePage(numbers), s.ldapPort, s.ldapUseSpecialAccount);
        if (!take(s.ldapAccountLogin) || !take(s.ldapAccountPassword) || !take(s.ldapBaseDn))
            m_damaged = true;
        take(s.ldapDomain);
    }

    std::vector<Right> ReadRights(int count, int maxDigits = -1)
    {
        std::vector<Right> rights;
        for (; count > 0 && !m_damaged; --count) {
            const QByteArray digits = Line().mid(0, maxDigits);
            NumberScanner(digits).ReadHex(rights.emplace_back());
        }
        return rights;
    }

    BatchDisplayFilter ReadFilter() { return {Plain(), Plain(), Plain(), Plain()}; }

    static SecurityLevel KnownLevel(SecurityLevel level)
    {
        using enum SecurityLevel;
        return level == SECURITY_GROUP_PROJECTS || level == SECURITY_ALL_PROJECTS ? level : SECURITY_OWN_PROJECTS;
    }

    void ReadAccount(UserInfo& user)
    {
        const QByteArray line = Line();
        NumberScanner numbers(line);
        std::uint32_t flags = 0;
        std::uint32_t changed = 0;
        std::uint32_t activated = 0;
        if (numbers.ReadHex(flags) && numbers.Skip(',') && numbers.ReadHex(changed) && numbers.Skip(',') &&
            numbers.ReadHex(activated) && numbers.Skip(','))
            numbers.ReadList(',', user.accountExpires, user.accountExpiryDays, user.securityLevel);
        user.flags = Flags<UserFlag>::FromRaw(flags);
        user.securityLevel = KnownLevel(user.securityLevel);
        user.rights = ReadRights(LeadingInt(Line()));

        TimeValue exactChanged = 0;
        TimeValue exactActivated = 0;
        ScanNumbers(Line(), exactChanged, exactActivated);
        user.passwordChangedTime = exactChanged != 0 ? exactChanged : changed;
        user.activatedTime = exactActivated != 0 ? exactActivated : activated;
    }

    void ReadMembers(UserGroupNode& group)
    {
        for (QByteArray line = Line(); !m_damaged && !line.contains(MembersEnd); line = Line()) {
            UserInfo& user = m_content.users.emplace_back();
            user.groupName = group.name;
            user.groupPath = group.path;
            user.loginName = UnscrambleFromHex(line);
            user.userId = Scrambled();
            user.password = Scrambled();
            user.comment = Plain();
            ReadAccount(user);
            user.filter = ReadFilter();
            Line();
            group.members += user.loginName;
        }
    }

    UserGroupNode ReadGroup(const QString& name, const QString& parentPath, int depth)
    {
        UserGroupNode group;
        group.name = name.left(UserGroupNode::MaxNameLength);
        group.path = parentPath + group.name + GroupPathSeparator;
        m_damaged = m_damaged || depth > MaxGroupDepth;
        ReadMembers(group);
        for (QString line = Plain(); !m_damaged && !IsGroupEnd(line); line = Plain())
            group.subGroups.push_back(ReadGroup(line, group.path, depth + 1));
        return group;
    }

    void ReadGroupTree()
    {
        m_content.userGroupRoot = ReadGroup(Plain(), {}, 0);
        if (m_damaged)
            WriteLogLine("ReadUserGroups");
        m_cursor.SkipLine();
    }

    void ReadDirectoryGroups()
    {
        if (m_damaged || m_cursor.TakeLine() != DirectoryGroupsKey)
            return;
        for (int left = LeadingInt(Line()); left > 0 && !m_damaged; --left) {
            LDAPGroupInfo& group = m_content.ldapGroups.emplace_back();
            group.name = Plain();
            int rightCount = 0;
            ScanNumbers(Line(), group.securityLevel, rightCount);
            group.securityLevel = KnownLevel(group.securityLevel);
            group.rights = ReadRights(rightCount, DirectoryRightDigits);
            group.filter = ReadFilter();
            for (int spare = 0; spare < SpareDirectoryGroupLines; ++spare)
                m_cursor.SkipLine();
        }
    }

    TextCursor m_cursor;
    UserFileContent& m_content;
    bool m_damaged = false;
};

} // namespace

bool IsStorableGroupName(const QString& name)
{
    const bool hasControlCharacter = std::ranges::any_of(name, [](QChar character) { return character < u' '; });
    return !name.isEmpty() && name.size() <= UserGroupNode::MaxNameLength && !hasControlCharacter && !IsGroupEnd(name);
}

QByteArray FormatUserFile(UserFileContent& content)
{
    QByteArray text = PlainLine(FileKey) + FormatSettings(content.settings, content.userGroupRoot.has_value());
    if (content.userGroupRoot)
        text += FormatGroup(*content.userGroupRoot, content.users) + LineEnd;
    return text + FormatDirectoryGroups(content.ldapGroups);
}

bool ParseUserFile(QByteArrayView text, UserFileContent& content)
{
    return UserFileParser(text, content).Parse();
}

QByteArray FormatUserHistory(const std::vector<UserHistoryInfo>& history)
{
    QByteArray text = "ZELK User history file\n";
    for (const UserHistoryInfo& entry : history) {
        for (const QString& field : {entry.loginName, entry.userId, entry.password})
            text += TextToHex(field) + LineEnd;
    }
    return text + HistoryEnd + '\n';
}

std::vector<UserHistoryInfo> ParseUserHistory(QByteArrayView text)
{
    std::vector<UserHistoryInfo> history;
    TextCursor cursor(text);
    cursor.SkipLine();
    for (;;) {
        UserHistoryInfo entry;
        for (QString* field : {&entry.loginName, &entry.userId, &entry.password}) {
            if (cursor.AtEnd() || cursor.StartsWith(HistoryEnd))
                return history;
            *field = HexToText(cursor.TakeLine());
        }
        history.push_back(entry);
    }
}
