#pragma once

#include <utility>

#include <unistd.h>

namespace platform {

/// A descriptor of this process, closed unless it is taken.
class OwnedDescriptor {
public:
    OwnedDescriptor() = default;
    explicit OwnedDescriptor(int descriptor) : m_descriptor(descriptor) {}
    OwnedDescriptor(OwnedDescriptor&& other) noexcept : m_descriptor(other.Take()) {}
    OwnedDescriptor& operator=(OwnedDescriptor&& other) = delete;
    ~OwnedDescriptor()
    {
        if (m_descriptor >= 0)
            close(m_descriptor);
    }

    int Get() const { return m_descriptor; }
    void Reset(int descriptor) { m_descriptor = descriptor; }
    int Take() { return std::exchange(m_descriptor, -1); }

private:
    int m_descriptor = -1;
};

} // namespace platform
