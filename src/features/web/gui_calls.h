#pragma once

#include <QObject>

#include <condition_variable>
#include <functional>
#include <mutex>

/// Only the GUI thread may read a project's channels and settings while the user can change them, so the server's
/// threads have it look for them. Made on the GUI thread.
class GuiCalls {
public:
    /// Thrown to a caller whose work will not be done, since the server stops.
    struct Cancelled {};

    /// Returns when the work has been done, at a moment when no project is taking over a configuration. Any thread.
    void Run(const std::function<void()>& work);

    template <class Work>
    auto Ask(Work work)
    {
        decltype(work()) result{};
        Run([&] { result = work(); });
        return result;
    }

    /// While closed, no work is begun. Any thread.
    void SetOpen(bool open);
    void ThrowIfClosed() const;

private:
    struct Call;

    void Perform(const std::shared_ptr<Call>& call);

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_open = false;
    QObject m_receiver;
};
