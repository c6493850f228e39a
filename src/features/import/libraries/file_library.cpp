#include "features/import/libraries/file_library.h"

#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/strings/characters.h"
#include "common/system/program_folders.h"
#include "engine/project/model/settings/project_settings.h"
#include "features/import/shared/recorder_project.h"
#include "platform/path_mapper.h"

FileLibrary::FileLibrary(const char* name, Text missing)
{
    if (m_library.Load(JoinPath(GetProgramFolders().program, QLatin1String(name) + ".so")))
        return;
    WriteTrace(m_library.ErrorText(), name);
    throw ImportRefusal{missing};
}

void* FileLibrary::Find(const QByteArray& name) const
{
    void* const entry = m_library.FindEntry(name.constData());
    if (!entry)
        throw std::runtime_error("the library lacks " + name.toStdString());
    return entry;
}

QString NativePathOf(const QString& path)
{
    return platform::MapPath(ApplyPathSubstitutions(path));
}

QString DecodeWideText(QStringView field)
{
    QString text = BlankControlChars(QStringView(field.begin(), std::ranges::find(field, QChar())).toString());
    while (text.endsWith(u' '))
        text.chop(1);
    return text;
}

int PlausibleCount(std::int64_t count)
{
    constexpr int Most = 0x7FFF;
    ExpectInFile(count >= 0 && count <= Most, "impossible count");
    return static_cast<int>(count);
}

int PlausibleEventCount(std::int64_t count)
{
    constexpr int Most = 1'000'000;
    ExpectInFile(count >= 0 && count <= Most, "impossible number of events");
    return static_cast<int>(count);
}

int SamplesPerRead(std::size_t series)
{
    constexpr std::size_t ValuesInMemory = 1 << 20;
    return static_cast<int>(std::max<std::size_t>(ValuesInMemory / series, 1));
}

void UseNormalGroupWidth(RecorderProject& target)
{
    constexpr int Pixels = 240;
    GroupManagerSettings& tree = target.Settings().groupManager;
    tree.width = GroupManagerWidth::Normal;
    tree.variableWidth = Pixels; // which is what the windows go by
}

void AddLibraryGroup(RecorderProject& target, const QString& name, GetGroupMember getMember, std::uint32_t file,
                     int group, int memberCount)
{
    constexpr int LongestName = 25;
    std::vector<int> members;
    for (int member = 0; member < PlausibleCount(memberCount); ++member) {
        std::int32_t channel = -1;
        if (getMember(file, group, member, &channel) != 0 || channel < 0)
            break;
        if (target.HasChannel(channel))
            members.push_back(channel);
    }
    if (!members.empty())
        target.AddGroup(DecodeWideText(name.left(LongestName)), members);
}
