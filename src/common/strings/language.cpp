#include "common/strings/language.h"

#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/string_helpers.h"
#include "common/strings/string_lists.h"
#include "common/system/utf8.h"
#include "common/text.h"

#include <QHash>

#include <algorithm>
#include <atomic>

namespace {

constexpr QLatin1String FileName("language.mlr");
constexpr QLatin1String Identification("#~ZELK Language Replacement File");
constexpr QLatin1String VersionKey("Version:");
constexpr QLatin1String MainMenuKey("#~Mainmenu:");
constexpr QLatin1String SubMenusKey("#~Submenus:");
constexpr QLatin1String StringsKey("#~Strings:");
constexpr QLatin1String FieldSeparator("@@");

struct Tables {
    std::atomic<bool> active = false; ///< set last: other threads read `textById` only after seeing it
    QHash<int, QString> textById;
    std::vector<StringItemInfo> strings;
    std::vector<MainMenuItemInfo> mainMenu;
    std::vector<SubMenuItemInfo> subMenus;
};

Tables& TheTables()
{
    static Tables tables;
    return tables;
}

std::optional<QString> FindReplacement(int textId)
{
    const Tables& tables = TheTables();
    if (!tables.active)
        return std::nullopt;
    const auto found = tables.textById.constFind(textId);
    return found != tables.textById.cend() ? std::optional(*found) : std::nullopt;
}

std::optional<QString> FindBuiltInText(int textId)
{
    const std::span<const Text> texts = BuiltInTexts();
    const auto found = std::ranges::lower_bound(texts, textId, {}, &Text::id);
    if (found == texts.end() || found->id != textId)
        return std::nullopt;
    return QString::fromUtf8(found->wording);
}

bool BeginsWithDigit(QStringView text)
{
    return !text.isEmpty() && IsAsciiDigit(text.front().unicode());
}

enum class Presence {
    Required,
    Optional,
};

/// The entries after the key's line. Empty when a required key is missing, or when a key stands on the last line.
std::optional<QStringList> ReadSection(QStringView content, QLatin1String key, Presence presence,
                                       bool hasComments = false)
{
    const qsizetype keyAt = content.indexOf(key);
    if (keyAt < 0)
        return presence == Presence::Optional ? std::optional(QStringList()) : std::nullopt;
    const qsizetype lineEnd = content.indexOf('\n', keyAt);
    if (lineEnd < 0 || lineEnd + 1 == content.size())
        return std::nullopt;

    QStringList entries;
    for (const QStringView line : content.mid(lineEnd + 1).tokenize(u'\n')) {
        if (BeginsWithDigit(line))
            entries.append(GetField(line, '\r', 0));
        else if (!hasComments || !line.startsWith('*'))
            break;
    }
    return entries;
}

QStringList SplitFields(QString line)
{
    return SplitString(line.replace(FieldSeparator, "\t"), '\t');
}

void AddSubMenuLine(const QString& line)
{
    const QStringList fields = SplitFields(line);
    if (fields.size() != 3)
        return;

    SubMenuItemInfo item;
    item.mainIndex = LeadingInt(fields[0]);
    item.replacement = fields[2];
    if (BeginsWithDigit(fields[1])) {
        item.commandId = LeadingInt(fields[1]);
    } else {
        item.path = fields[1];
        item.depth = static_cast<int>(SplitString(GetField(item.path, '~', 0), '/').size());
    }
    // Deeper paths go first, because a path names its popups by texts that shallower entries change.
    auto& items = TheTables().subMenus;
    items.insert(std::ranges::upper_bound(items, item.depth, std::greater(), &SubMenuItemInfo::depth), item);
}

void AddStringLine(const QString& line)
{
    const QStringList fields = SplitFields(line);
    if (fields.size() < 2)
        return;

    StringItemInfo item;
    item.text = fields[1];
    ScanNumbers(fields[0].toLatin1(), item.enabled, item.reserved, item.textId);
    if (item.enabled == 0)
        return;
    Tables& tables = TheTables();
    tables.strings.push_back(item);
    if (!tables.textById.contains(item.textId))
        tables.textById.insert(item.textId, item.text);
}

void ApplyMainMenuLines(const QStringList& lines)
{
    for (MainMenuItemInfo& item : TheTables().mainMenu) {
        const auto line = std::ranges::find(lines, item.position, [](const QString& text) { return LeadingInt(text); });
        if (line != lines.end())
            item.replacement = TextAfterKey(*line, QString(FieldSeparator));
    }
}

void ResetTables(std::span<const int> mainMenuTextIds)
{
    Tables& tables = TheTables();
    tables.active = false;
    tables.textById.clear();
    tables.strings.clear();
    tables.subMenus.clear();
    tables.mainMenu.clear();
    for (int position = 0; const int textId : mainMenuTextIds)
        tables.mainMenu.push_back({true, LoadResourceTextBuffer(textId), {}, position++});
}

} // namespace

bool LoadLanguageReplacementFile(const QString& folder, std::span<const int> mainMenuTextIds)
{
    return LoadLanguageReplacements(ReadFileToBuffer(JoinPath(folder, FileName)), mainMenuTextIds);
}

bool LoadLanguageReplacements(QByteArrayView content, std::span<const int> mainMenuTextIds)
{
    ResetTables(mainMenuTextIds);
    if (content.isEmpty())
        return true;

    const QString decoded = DecodeEither(content);
    const QString text = GetField(decoded, QChar::Null, 0);
    if (!text.startsWith(Identification) || !ReadSection(text, VersionKey, Presence::Required))
        return false;
    const auto mainMenuLines = ReadSection(text, MainMenuKey, Presence::Required);
    const auto subMenuLines = ReadSection(text, SubMenusKey, Presence::Optional, true);
    if (!mainMenuLines || !subMenuLines)
        return false;
    std::ranges::for_each(*subMenuLines, AddSubMenuLine);

    const auto stringLines = ReadSection(text, StringsKey, Presence::Optional);
    if (!stringLines)
        return false;
    std::ranges::for_each(*stringLines, AddStringLine);
    ApplyMainMenuLines(*mainMenuLines);
    TheTables().active = true;
    return true;
}

bool LanguageReplacementActive()
{
    return TheTables().active;
}

std::optional<QString> LoadLanguageText(int textId)
{
    const auto replacement = FindReplacement(textId);
    return replacement ? replacement : FindBuiltInText(textId);
}

QString LoadResourceTextBuffer(int textId)
{
    return FindBuiltInText(textId).value_or(QString());
}

QString LoadResourceText(Text text)
{
    const auto replacement = FindReplacement(text.id);
    return replacement ? *replacement : QString::fromUtf8(text.wording);
}

QString LoadResourceText(int id)
{
    return LoadLanguageText(id).value_or(QString());
}

const std::vector<StringItemInfo>& StringItems()
{
    return TheTables().strings;
}

std::vector<MainMenuItemInfo>& MainMenuItems()
{
    return TheTables().mainMenu;
}

const std::vector<SubMenuItemInfo>& SubMenuItems()
{
    return TheTables().subMenus;
}
