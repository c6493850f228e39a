#include "engine/settings/startup/carried_work_folder.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/strings/stored_text.h"
#include "engine/settings/explorer/project_tree_settings.h"
#include "engine/settings/program/config_keys.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"

#include <QMap>

#include <algorithm>
#include <cstring>

namespace {

/// Each lies in the working folder unless the user has chosen another place.
QStringList UsualFolders(const BaseConfigInfo& settings, const ProgramFolders& folders)
{
    return {settings.web.rootFolder,
            settings.folders.templates,
            settings.folders.batchExternalStorage,
            settings.gapFilling.importFolder,
            settings.gapFilling.backupFolder,
            folders.batches,
            folders.setups,
            folders.scripts,
            folders.localConfig,
            folders.batchSessions,
            folders.batchDatabase};
}

/// A user may keep many of the folders side by side in another place, which then has no settings.
bool HoldsOnlyData(const QString& place, const QStringList& folders)
{
    const QString settings = GetFileNameOfPath(GetProgramPath(ProgramPath::GlobalConfiguration));
    return !FileExists(place + settings) && std::ranges::any_of(folders, [&](const QString& folder) {
        return folder.startsWith(place) && FileExists(folder);
    });
}

/// Where most of those folders were, with a separator at the end; empty when that cannot be told, or when some are
/// here.
QString FindFormerFolder(const QString& work)
{
    QByteArray content = ReadFileToBuffer(GetProgramPath(ProgramPath::GlobalConfiguration));
    StripCrcTrailerFromBuffer(content);
    BaseConfigInfo settings;
    ProgramFolders folders;
    ReadConfigText(content, settings, folders);
    const QStringList before = UsualFolders(settings, folders);
    const QStringList now = UsualFolders(*Settings(), GetProgramFolders());
    QMap<QString, int> votes;
    for (qsizetype index = 0; index < now.size(); ++index) {
        const QString usual = WithoutTrailingSeparator(now[index]);
        const QString name = usual.mid(work.size());
        const QString folder = WithoutTrailingSeparator(before[index]);
        if (folder == usual && WithTrailingSeparator(usual).startsWith(work))
            return {};
        if (!name.isEmpty() && folder.endsWith(u'/' + name))
            ++votes[folder.chopped(name.size())];
    }
    const auto most = std::ranges::max_element(votes);
    const bool isFormer = most != votes.end() && *most > now.size() / 2 && !HoldsOnlyData(most.key(), before);
    return isFormer ? most.key() : QString();
}

bool BeginsPath(const QByteArray& content, qsizetype at)
{
    constexpr char Separators[] = ",;:|=\"";
    return at == 0 || static_cast<unsigned char>(content[at - 1]) < ' ' || std::strchr(Separators, content[at - 1]);
}

qsizetype EndOfLine(const QByteArray& content, qsizetype at)
{
    while (at < content.size() && static_cast<unsigned char>(content[at]) >= ' ')
        ++at;
    return at;
}

void FollowInFile(const QString& file, const QByteArray& former, const QByteArray& work)
{
    QByteArray content = ReadFileToBuffer(file);
    const bool hasTrailer = HasCrcTrailer(content);
    // Whoever reads a damaged one will tell.
    if (hasTrailer && !VerifyBufferCrc(content, CrcCheck::Strict))
        return;
    if (hasTrailer)
        StripCrcTrailerFromBuffer(content);
    bool changed = false;
    for (qsizetype at = content.indexOf(former); at >= 0; at = content.indexOf(former, at + 1)) {
        const qsizetype rest = at + former.size();
        const QByteArray below = content.sliced(rest, EndOfLine(content, rest) - rest);
        const bool isWhole = below.isEmpty() || below.startsWith('/');
        if (!isWhole || !BeginsPath(content, at) || !FileExists(FromStoredText(work + below)))
            continue;
        content.replace(at, former.size(), work);
        at += work.size() - 1;
        changed = true;
    }
    if (changed && !WriteFileWithCrc(file, content, hasTrailer))
        WriteLogLine("Cannot write " + file);
}

} // namespace

void FollowCarriedWorkFolder()
{
    const QString work = WithTrailingSeparator(GetProgramFolders().work);
    const QString former = FindFormerFolder(work);
    if (former.isEmpty() || former == work)
        return;
    WriteLogLine("The working folder was carried here from " + former);
    QStringList files{GetProjectTreeSettingsPath()};
    for (const ProgramPath path : {ProgramPath::AutostartList, ProgramPath::BatchAutostartList,
                                   ProgramPath::ReplacedFiles, ProgramPath::GlobalConfiguration})
        files << GetProgramPath(path);
    for (const ProgramPath path : {ProgramPath::AutostartList, ProgramPath::BatchAutostartList})
        files << ReplaceFileExtension(GetProgramPath(path), "service");
    for (const char* lists : {"*.prl", "*.bms"}) { // of projects, and batch sessions
        for (const FoundFile& list : ListFiles(work, lists, true))
            files << list.path;
    }
    const auto follow = [&](const QString& file, const QString& folder) {
        FollowInFile(file, ToStoredText(WithoutTrailingSeparator(former + folder.mid(work.size()))),
                     ToStoredText(WithoutTrailingSeparator(folder)));
    };
    for (const QString& file : files)
        follow(file, work);
    // Devices stay with the folders that they read, since others go on writing into them.
    for (const QString& folder : {GetProgramFolders().setups, GetProgramFolders().scripts})
        follow(GetProgramPath(ProgramPath::DeviceConfiguration), folder);
}
