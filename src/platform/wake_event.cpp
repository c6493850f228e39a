#include "platform/wake_event.h"

#include <cerrno>
#include <cstdint>
#include <sys/eventfd.h>
#include <unistd.h>

namespace platform {

WakeEvent::WakeEvent() : m_fd(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

WakeEvent::~WakeEvent()
{
    close(m_fd);
}

void WakeEvent::Set()
{
    if (m_set.exchange(true))
        return;
    const int error = errno;
    constexpr std::uint64_t One = 1;
    [[maybe_unused]] const ssize_t written = write(m_fd, &One, sizeof One);
    errno = error;
}

bool WakeEvent::Clear()
{
    // The mark comes last: a call in between finds it set, and leaves its work to the look that follows.
    std::uint64_t count = 0;
    [[maybe_unused]] const ssize_t taken = read(m_fd, &count, sizeof count);
    return m_set.exchange(false);
}

} // namespace platform
