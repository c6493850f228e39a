#pragma once

#include "common/system/pass_thread.h"
#include "platform/wait_turns.h"

#include <memory>
#include <optional>

/// Calls a maker's library on a thread of its own, so that nobody else has to wait for it. Any thread but that one.
class LibraryThread {
public:
    explicit LibraryThread(const char* name);
    LibraryThread(const LibraryThread&) = delete;
    LibraryThread& operator=(const LibraryThread&) = delete;
    /// Drops what is waiting.
    ~LibraryThread() = default;
    /// Does the same at once, and waits no longer than that for a step that is under way.
    void Stop(std::chrono::milliseconds longest) { m_thread.Stop(longest); }

    /// Has `step` called there until it returns true. Several steps take turns. They must own what they use.
    void Start(std::function<bool()> step);

    /// Runs `work` there and waits for its result. Nothing when it has not ended in time; it then goes on alone, so it
    /// must own what it uses.
    template <class Work>
    auto Call(std::chrono::milliseconds longest, Work work) -> std::optional<std::invoke_result_t<Work&>>
    {
        const auto task = std::make_shared<std::packaged_task<std::invoke_result_t<Work&>()>>(std::move(work));
        auto result = task->get_future();
        Start([task] {
            (*task)();
            return true;
        });
        const auto isReady = [&](auto part) { return result.wait_for(part) == std::future_status::ready; };
        if (!platform::WaitInTurns(longest, isReady))
            return std::nullopt;
        return result.get();
    }

private:
    struct Steps;

    const std::shared_ptr<Steps> m_steps; ///< shared with the thread, which a library that hangs keeps alive
    PassThread m_thread;
};
