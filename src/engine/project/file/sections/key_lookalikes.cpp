#include "engine/project/file/sections/key_lookalikes.h"

#include "common/strings/characters.h"
#include "common/strings/stored_text.h"
#include "engine/project/file/sections/project_keys.h"
#include "engine/project/file/sections/section_reader.h"

#include <algorithm>
#include <array>

namespace {

/// The keys that begin with a letter. All others begin with '#' or a control byte.
constexpr std::array PlainKeys = {
    ProjectKey::Version,
    ProjectKey::Origin,
    ProjectKey::OldProjectId,
    ProjectKey::Password,
    ProjectKey::OldComments,
    ProjectKey::Enterprise,
    ProjectKey::Group,
    ProjectKey::Operator,
    ProjectKey::AutoTime,
    ProjectKey::DisplayType,
    ProjectKey::FunctionFile,
    ProjectKey::PolynomialFile,
    ProjectKey::FileFlags,
    ProjectKey::SecondsSampleRate,
    ProjectKey::Devices,
    ProjectKey::SaveTime,
    ProjectKey::Interval,
    ProjectKey::IntervalUnit,
    ProjectKey::ChannelCount,
    ProjectKey::BlockLength,
    ProjectKey::IndexType,
    ProjectKey::IndexMode,
    ProjectKey::ReductionType,
    ProjectKey::IntervalSaving,
    ProjectKey::AlarmSaving,
    ProjectKey::AutoFile,
    ProjectKey::LongTermBuffer,
    ProjectKey::UserColors,
    ProjectKey::Groups,
    ProjectKey::GroupManagerWidth,
    ProjectKey::GroupManagerLabels,
    ProjectKey::ReferenceFile,
    ProjectKey::ReferenceColor,
    ProjectKey::ReferenceShown,
    ProjectKey::AlarmActions,
    ProjectKey::OldChannels,
    ProjectKey::OldTags,
    ProjectKey::OldEvents,
};

/// These count in any case of letters, and whatever follows them.
constexpr std::array<QByteArrayView, 4> MarkedKeys = {"#~", ProjectKey::RemoteFile, ProjectKey::DevicesEnd,
                                                      ProjectKey::GroupEnd};

bool BeginsLikeKey(QByteArrayView line)
{
    if (line.front() == '#') {
        return std::ranges::any_of(MarkedKeys, [line](QByteArrayView key) {
            return line.size() >= key.size() && line.first(key.size()).compare(key, Qt::CaseInsensitive) == 0;
        });
    }
    if (line.front() == TextEndMark)
        return line.size() > 1 && (line[1] == '#' || IsAsciiLetter(line[1]));
    if (line.front() == ProjectKey::Comments[0] || line.front() == ProjectKey::SecondCopy[0])
        return true;
    return line.contains(':') && std::ranges::any_of(PlainKeys, [line](QByteArrayView key) {
               return line.startsWith(key) && IsRestOfLineBlank(line.sliced(key.size()));
           });
}

} // namespace

void DisguiseKeyLines(QByteArray& text)
{
    for (qsizetype start = 0; start < text.size(); ++start) {
        if (!BeginsLine(text, start) || !BeginsLikeKey(QByteArrayView(text).sliced(start)))
            continue;
        const auto letter = std::find_if(text.cbegin() + start, text.cend(),
                                         [](char byte) { return IsAsciiLetter(byte) || byte == StoredEscapeMark; });
        if (letter != text.cend() && *letter != StoredEscapeMark)
            EscapeStoredLetter(text, letter - text.cbegin());
    }
}
