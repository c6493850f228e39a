#include "engine/settings/users/project_owners.h"

#include "common/files/text_cursor.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "engine/settings/users/users.h"

#include <algorithm>

namespace {

/// Moves to the line after the key.
bool SeekKey(TextCursor& cursor, QByteArrayView key)
{
    const qsizetype position = cursor.Rest().indexOf(key);
    if (position < 0)
        return false;
    cursor.Advance(position);
    cursor.SkipLine();
    return true;
}

/// Empty for a damaged line, which mostly gives control characters. The names of a directory have letters of any
/// script, and without its creator a project would be open to everybody.
QString TakeCreatorText(TextCursor& cursor)
{
    const QString text = UnscrambleFromHex(cursor.TakeLine());
    const bool isText = std::ranges::none_of(text, [](QChar character) {
        return character.category() == QChar::Other_Control || character == QChar::ReplacementCharacter;
    });
    return isText ? text : QString();
}

std::vector<UserFriendInfo> ReadAdditionalOwners(TextCursor& cursor)
{
    int count = 0;
    bool hasKindLines = false;
    ScanNumbers(cursor.TakeLine(), count, hasKindLines);

    const auto users = Users();
    std::vector<UserFriendInfo> owners;
    for (; count > 0 && !cursor.AtEnd(); --count) {
        UserFriendInfo owner;
        if (hasKindLines && LeadingInt(cursor.TakeLine()) == static_cast<int>(OwnerKind::Group))
            owner.kind = OwnerKind::Group;
        owner.name = UnscrambleFromHex(cursor.TakeLine());
        owner.userId = UnscrambleFromHex(cursor.TakeLine());
        // A computer without user administration knows nobody, and may save the project.
        if (owner.kind == OwnerKind::Group || !users->IsActive() || users->UserNamed(owner.name))
            owners.push_back(owner);
    }
    return owners;
}

} // namespace

bool ReadProjectUsers(QByteArrayView projectFileText, ProjectOwners& owners)
{
    TextCursor cursor(projectFileText);
    if (!SeekKey(cursor, "#~USER:"))
        return false;
    owners.creatorName = TakeCreatorText(cursor);
    owners.creatorId = TakeCreatorText(cursor);
    if (SeekKey(cursor, "#~ADDITIONAL USERS:"))
        owners.additionalOwners = ReadAdditionalOwners(cursor);
    return true;
}
