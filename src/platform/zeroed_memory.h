#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace platform {

/// Memory of its own for a large buffer, which can be used at once. Throws `std::bad_alloc`. The system takes a second
/// for some gigabytes, whether they come or go, so other threads see to that.
void* AllocateZeroed(std::size_t bytes);
void FreeZeroed(void* memory, std::size_t bytes);
/// Has the system fetch memory that is new in one piece, as it is slow at doing so page by page.
void FetchPages(void* memory, std::size_t bytes);
/// What is still to come of that memory; below 0 when some is still to go.
std::int64_t UnfetchedBytes();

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

/// For a large buffer that is made in its full size and never grows.
using ZeroedBytes = std::vector<std::uint8_t, ZeroedAllocator<std::uint8_t>>;

} // namespace platform
