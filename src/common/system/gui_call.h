#pragma once

#include <functional>
#include <stop_token>
#include <utility>

class QObject;

/// While it lives, the GUI thread waits for work that another thread does for it, and handles events only to keep its
/// windows painted. What would change anything waits for the end: the main tick, and whatever other threads want done.
/// GUI thread.
class OnlyPainting {
public:
    OnlyPainting() { ++s_count; }
    ~OnlyPainting() { --s_count; }
    OnlyPainting(const OnlyPainting&) = delete;
    OnlyPainting& operator=(const OnlyPainting&) = delete;

    static bool IsOn() { return s_count > 0; }

private:
    static inline int s_count = 0;
};

/// While it lives, what its thread does has been asked for by nobody at this computer, but by a client, a browser, a
/// machine or a script that runs by itself. No box and no progress window opens for it: a question gets the answer that
/// changes no data, and its text is among the `CollectedMessages`. Queued commands and scripts hand it on. Any thread.
class WorkForOthers {
public:
    explicit WorkForOthers(bool isForOthers = true) : m_counted(isForOthers) { s_count += m_counted; }
    ~WorkForOthers() { s_count -= m_counted; }
    WorkForOthers(const WorkForOthers&) = delete;
    WorkForOthers& operator=(const WorkForOthers&) = delete;

    static bool IsOn() { return s_count > 0; }

    /// For what the thread does in between: events of the user, and windows that a script opens on purpose.
    class Interruption {
    public:
        Interruption() : m_interrupted(std::exchange(s_count, 0)) {}
        ~Interruption() { s_count = m_interrupted; }
        Interruption(const Interruption&) = delete;
        Interruption& operator=(const Interruption&) = delete;

    private:
        int m_interrupted;
    };

private:
    static inline thread_local int s_count = 0;

    bool m_counted;
};

/// Has the GUI thread run `work` as soon as it does more than paint, in the order of the calls, unless `context`, an
/// object of that thread, has gone by then. Any thread.
void PostToGuiThread(QObject& context, const std::function<void()>& work);

/// How the one who asks for a picture, or the like, lets it use the GUI thread: runs `work` there, and returns when
/// that is done or will not be done any more.
using GuiThreadRunner = std::function<void(const std::function<void()>& work)>;

/// Has the GUI thread run `work`, and waits for it: a worker's way to read what only that thread may read. False when
/// `work` has thrown, or when the stop came first, after which it is never run. Hold no lock. Any thread.
bool CallOnGuiThread(const std::stop_token& stop, const std::function<void()>& work);
