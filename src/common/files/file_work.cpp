#include "common/files/file_work.h"

#include "common/time/clock.h"

void DoFileWork(std::int64_t bytes, const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work)
{
    constexpr std::int64_t ManyBytes = 4'000'000;
    if (bytes < ManyBytes)
        work([](double) {});
    else
        DoLongWork(caption, flags, work);
}

DriveAnswer AwaitDriveOf(const QString& path, const PromptText& caption, Flags<BusyFlag> flags)
{
    constexpr int PauseMilliseconds = 20;
    DriveAnswer answer = AskDriveOf(path);
    if (answer == DriveAnswer::Late) {
        DoLongWork(caption, flags, [&](const WorkReport& report) {
            for (; answer == DriveAnswer::Late; answer = AskDriveOf(path)) {
                report(0);
                SleepMilliseconds(PauseMilliseconds);
            }
        });
    }
    return answer;
}
