#pragma once

#include <cstddef>
#include <memory>
#include <utility>

namespace platform {

/// Memory of its own for a large buffer. Throws `std::bad_alloc`.
void* AllocateZeroed(std::size_t bytes);
void FreeZeroed(void* memory, std::size_t bytes);

/// For a large vector that is made in its full size and never grows. Its zeros come in one piece, where the usual
/// memory is fetched page by page, which can take a second for 100 MB.
template <typename Value>
struct ZeroedAllocator {
    using value_type = Value;

    Value* allocate(std::size_t count) { return static_cast<Value*>(AllocateZeroed(count * sizeof(Value))); }
    void deallocate(Value* memory, std::size_t count) { FreeZeroed(memory, count * sizeof(Value)); }

    void construct(Value*) {} ///< is zero already
    template <typename... Arguments>
    void construct(Value* place, Arguments&&... arguments)
    {
        std::construct_at(place, std::forward<Arguments>(arguments)...);
    }

    bool operator==(const ZeroedAllocator&) const = default;
};

} // namespace platform
