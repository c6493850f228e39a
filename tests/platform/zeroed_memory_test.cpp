#include "platform/zeroed_memory.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <thread>

using namespace platform;

TEST(ZeroedMemory, KeepsWhatIsWrittenWhileItsPagesAreStillComing)
{
    constexpr std::size_t Size = 200 << 20;
    constexpr std::size_t Stride = 1 << 20;
    const std::int64_t before = UnfetchedBytes();
    const auto settle = [before] {
        while (UnfetchedBytes() != before)
            std::this_thread::yield();
    };
    {
        ZeroedBytes bytes(Size);
        for (std::size_t position = 0; position < Size; position += Stride)
            bytes[position] = 1;
        settle();
        EXPECT_EQ(std::ranges::count(bytes, 1), static_cast<std::ptrdiff_t>(Size / Stride));
        EXPECT_EQ(std::ranges::count(bytes, 0), static_cast<std::ptrdiff_t>(Size - Size / Stride));
    }
    settle();
    ZeroedBytes(Size).at(Size - 1) = 1; // gone before all pages have come
    settle();
}
