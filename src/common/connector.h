#pragma once

#include <atomic>

// Calls from a lower layer to a higher one. The lower layer declares an interface whose default bodies act as the
// feature does when switched off; the application connects the real side before it starts its threads.

/// Connects an implementation for as long as this object lives.
template <class Interface>
class Connection {
public:
    explicit Connection(Interface& implementation) : m_previous(current.exchange(&implementation)) {}
    ~Connection() { current.store(m_previous); }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    static Interface* Current() { return current.load(); }

private:
    static inline std::atomic<Interface*> current = nullptr;
    Interface* m_previous;
};

/// The connected implementation, or the interface's own defaults. Any thread.
template <class Interface>
Interface& Connected()
{
    if (Interface* implementation = Connection<Interface>::Current())
        return *implementation;
    static Interface unconnected;
    return unconnected;
}

template <class Interface>
bool IsConnected()
{
    return Connection<Interface>::Current() != nullptr;
}
