#pragma once

#include "platform/file_error.h"

#include <QString>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>

/// Calls to network drives and the like, which may never come back: when the server is off, no error comes. Another
/// thread makes them, and leaves its caller free to go on. Until a call that was left behind has come back, all others
/// to its drive fail at once, so that none overtakes it. Any thread.
namespace platform {

/// One that may hang. It stays valid after it was unmounted.
class Drive;

/// The drive that the file is on; null for a local disk. Asks none that may hang.
Drive* FindDrive(const QString& path);

inline constexpr std::chrono::milliseconds LongestDriveCall = std::chrono::seconds(10);

struct DriveCall {
    std::chrono::milliseconds patience = LongestDriveCall;
    bool isCleanUp = false; ///< Made once the drive answers again, though the caller is told of a failure.
};

/// False, with ETIMEDOUT as the last error, when there was no answer in time. `work` must own what it uses.
bool MakeDriveCall(Drive& drive, std::function<void()> work, const DriveCall& how);
/// Whether this thread makes a call for another.
bool IsMakingDriveCall();

/// The result of `call`, which must own what it uses, with its last error if there was one; `ifSilent` when there was
/// no answer.
template <class Call>
std::invoke_result_t<Call> CallDrive(Drive* drive, Call call, std::invoke_result_t<Call> ifSilent = {},
                                     const DriveCall& how = {})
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
    if (!MakeDriveCall(*drive, work, how))
        return ifSilent;
    if (answer->exception)
        std::rethrow_exception(answer->exception);
    if (answer->code != 0)
        FailWith(answer->code, answer->error);
    return std::move(*answer->result);
}

enum class DriveAnswer {
    Prompt,
    Late, ///< None within a second. It may yet come.
    None, ///< Not for as long as a call waits.
};

/// Asks the drive that the file is on whether it is there. A local disk need not be asked.
DriveAnswer AskDrive(const QString& path);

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
    std::atomic<bool> isLost = false;       ///< A call was left behind, so its position and content are uncertain.
    std::atomic<std::int64_t> unsynced = 0; ///< Bytes that the drive may still have to get.
};

/// Notes it until it is taken. Does nothing for a local disk.
void NoteFileOnDrive(int descriptor, Drive* drive);
/// Null for a file on a local disk.
std::shared_ptr<FileOnDrive> FindFileOnDrive(int descriptor);
std::shared_ptr<FileOnDrive> TakeFileOnDrive(int descriptor);

/// Keeps those apart that lock a file on the drive for which this thread makes a call; null without one.
std::mutex* ShareLockOfDrive();

/// For tests: takes the folder for such a drive, and begins each call to it with that. The other times are shortened as
/// `longestCall` is.
void StandInForDrive(const QString& folder, std::function<void()> beforeCall,
                     std::chrono::milliseconds longestCall = LongestDriveCall);

} // namespace platform
