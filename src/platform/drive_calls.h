#pragma once

#include "platform/file_error.h"

#include <QString>

#include <atomic>
#include <chrono>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

/// Calls to network drives and the like, which may never come back: when the server is off, no error comes. Another
/// thread makes them, and each caller waits for its own answer, however slow the drive is. Only when a drive has
/// answered nothing at all for ten seconds do its callers go on without. Until the calls that they have left behind
/// have come back, all others to that drive fail at once, so that none overtakes them. Any thread.
namespace platform {

/// One that may hang. It stays valid after it was unmounted.
class Drive;

/// The drive that the file is on; null for a local disk. Asks none that may hang.
Drive* FindDrive(const QString& path);
bool IsMountedAt(const Drive& drive, const QByteArray& nativeName);

enum class DriveCall {
    Normal,
    CleanUp, ///< Made once the drive answers again, though the caller is told of a failure.
};

/// False, with ETIMEDOUT as the last error, when the drive is silent. `work` must own what it uses.
bool MakeDriveCall(Drive& drive, std::function<void()> work, DriveCall kind);
/// Whether this thread makes a call for another.
bool IsMakingDriveCall();

/// What is begun without an answer must not end with one: a file may have been taken for missing. So while this lives,
/// a drive that has once been silent towards the thread stays so.
class DriveWork {
public:
    DriveWork();
    DriveWork(const DriveWork&) = delete;
    DriveWork& operator=(const DriveWork&) = delete;
    ~DriveWork();

    bool HasMetSilence() const { return !m_silent.empty(); }

private:
    friend class Drive;

    DriveWork* m_outer;
    std::vector<const Drive*> m_silent;
};

/// The result of `call`, which must own what it uses, with its last error if there was one; `ifSilent` when there was
/// no answer.
template <class Call>
std::invoke_result_t<Call> CallDrive(Drive* drive, Call call, std::invoke_result_t<Call> ifSilent = {},
                                     DriveCall kind = DriveCall::Normal)
{
    if (!drive || IsMakingDriveCall())
        return call();
    struct Answer {
        explicit Answer(Call call) : call(std::move(call)) {}

        Call call;
        std::optional<std::invoke_result_t<Call>> result;
        std::exception_ptr exception;
        int code = 0;
        FileError error = FileError::None;
    };
    const auto answer = std::make_shared<Answer>(std::move(call));
    const auto work = [answer] {
        FailWith(0);
        try {
            answer->result.emplace(answer->call());
        } catch (...) {
            answer->exception = std::current_exception();
        }
        answer->code = LastErrorCode();
        answer->error = LastFileError();
    };
    if (!MakeDriveCall(*drive, work, kind))
        return ifSilent;
    if (answer->exception)
        std::rethrow_exception(answer->exception);
    if (answer->code != 0)
        FailWith(answer->code, answer->error);
    return std::move(*answer->result);
}

/// Waits until the drive that the file is on answers. False when it is silent.
bool AwaitDrive(const QString& path);
/// Whether calls to it fail at once, since it is silent. Waits for nothing.
bool IsDriveSilent(const QString& path);
bool IsDriveSilent(const Drive& drive);
/// That, and it has shown no other sign of life for another five seconds. So long one waits who would else lose
/// something.
bool IsDriveLost(Drive& drive);
/// Whether it owes an answer that may yet come, or is not known to be there. Then who serves others as well puts off
/// what needs the drive. Asks it, but waits only for a moment.
bool IsDriveLate(const QString& path);

/// A descriptor of this process, closed unless it is taken.
class OwnedDescriptor {
public:
    OwnedDescriptor() = default;
    explicit OwnedDescriptor(int descriptor) : m_descriptor(descriptor) {}
    OwnedDescriptor(OwnedDescriptor&& other) noexcept : m_descriptor(other.Take()) {}
    OwnedDescriptor& operator=(OwnedDescriptor&& other) = delete;
    ~OwnedDescriptor();

    int Get() const { return m_descriptor; }
    void Reset(int descriptor) { m_descriptor = descriptor; }
    int Take() { return std::exchange(m_descriptor, -1); }

private:
    int m_descriptor = -1;
};

/// An open file on such a drive.
struct FileOnDrive {
    Drive& drive;
    std::atomic<bool> isLost = false; ///< A call was left behind, so its position and content are uncertain.
};

/// Notes it until it is taken. Does nothing for a local disk.
void NoteFileOnDrive(int descriptor, Drive* drive);
/// Null for a file on a local disk.
std::shared_ptr<FileOnDrive> FindFileOnDrive(int descriptor);
std::shared_ptr<FileOnDrive> TakeFileOnDrive(int descriptor);

/// Keeps those apart that lock a file on the drive for which this thread makes a call; null without one.
std::mutex* ShareLockOfDrive();

/// For tests: takes the folder for such a drive, and begins each call to it with that. It counts as silent after
/// `longestSilence`.
void StandInForDrive(const QString& folder, std::function<void()> beforeCall,
                     std::chrono::milliseconds longestSilence = std::chrono::seconds(10));

} // namespace platform
