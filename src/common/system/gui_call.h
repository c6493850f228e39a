#pragma once

#include <functional>
#include <stop_token>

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

/// While it lives, long work opens no progress window, as nobody at this computer has asked for it. GUI thread.
class WorkForOthers {
public:
    WorkForOthers() { ++s_count; }
    ~WorkForOthers() { --s_count; }
    WorkForOthers(const WorkForOthers&) = delete;
    WorkForOthers& operator=(const WorkForOthers&) = delete;

    static bool IsOn() { return s_count > 0; }

private:
    static inline int s_count = 0;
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
