#pragma once

#include <algorithm>
#include <functional>
#include <stop_token>
#include <utility>

class QObject;

/// While it lives, the GUI thread waits for work that another thread does for it, and handles events only to keep its
/// windows painted. What would change anything waits for the end: the main tick, and whatever other threads want done.
/// New alarms sound all the same. GUI thread.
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

/// Who has asked for what a thread does.
enum class AskedBy {
    User,
    Program, ///< by itself, such as for an alarm or a schedule
    Client,  ///< or a browser, or a machine
};

/// While it lives, what its thread does has been asked for by nobody at this computer. No box and no progress window
/// opens for it: a question gets the answer that changes no data, and its text is among the `CollectedMessages`. Queued
/// commands and scripts hand it on. The boxes that a script opens itself are shown all the same, except for a client.
/// Any thread.
class WorkForOthers {
public:
    explicit WorkForOthers(AskedBy asker = AskedBy::Client) : m_outer(s_asker) { s_asker = std::max(m_outer, asker); }
    ~WorkForOthers() { s_asker = m_outer; }
    WorkForOthers(const WorkForOthers&) = delete;
    WorkForOthers& operator=(const WorkForOthers&) = delete;

    static bool IsOn() { return s_asker != AskedBy::User; }
    static AskedBy Asker() { return s_asker; }

    /// For what the thread does in between: events of the user, and windows that are there to ask him.
    class Interruption {
    public:
        Interruption() : m_interrupted(std::exchange(s_asker, AskedBy::User)) {}
        ~Interruption() { s_asker = m_interrupted; }
        Interruption(const Interruption&) = delete;
        Interruption& operator=(const Interruption&) = delete;

    private:
        AskedBy m_interrupted;
    };

private:
    static inline thread_local AskedBy s_asker = AskedBy::User;

    AskedBy m_outer;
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
