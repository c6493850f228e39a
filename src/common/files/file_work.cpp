#include "common/files/file_work.h"

#include "common/files/path_substitutions.h"
#include "platform/drive.h"
#include "platform/mounted_drives.h"

void DoFileWork(std::int64_t bytes, const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work)
{
    constexpr std::int64_t ManyBytes = 4'000'000;
    if (bytes < ManyBytes)
        work([](double) {});
    else
        DoLongWork(caption, flags, work);
}

bool AwaitDriveOf(const QString& path, const PromptText& caption)
{
    bool answers = false;
    DoLongWork(caption, BusyFlag::NoCancel, [&](const WorkReport&) {
        platform::Drive* const drive = platform::FindDrive(ApplyPathSubstitutions(path));
        answers = !drive || drive->Await();
    });
    return answers;
}
