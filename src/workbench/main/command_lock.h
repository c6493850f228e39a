#pragma once

/// Greys out most menu commands while it lives: for a long command that keeps the windows alive. GUI thread only.
class CommandLock {
public:
    CommandLock() { ++s_count; }
    ~CommandLock() { --s_count; }
    CommandLock(const CommandLock&) = delete;
    CommandLock& operator=(const CommandLock&) = delete;

    static bool IsHeld() { return s_count > 0; }

private:
    static inline int s_count = 0;
};
