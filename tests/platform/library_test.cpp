#include "platform/foreign_call.h"
#include "platform/library.h"

#include <gmock/gmock.h>

#include <bit>

using namespace platform;

namespace {

struct Triple {
    std::int32_t a, b, c;
};

Triple Scale(Triple value, std::int64_t factor, std::int32_t* sum)
{
    *sum = value.a + value.b + value.c;
    const auto scale = static_cast<std::int32_t>(factor);
    return {value.a * scale, value.b * scale, value.c * scale};
}

} // namespace

TEST(Library, ReportsWhatIsMissing)
{
    Library library;
    EXPECT_FALSE(library.Load(""));
    EXPECT_FALSE(library.Load("libnot-installed.so"));
    EXPECT_TRUE(library.ErrorText().contains("libnot-installed.so"));
    EXPECT_EQ(library.FindEntry("malloc"), nullptr);
}

TEST(ForeignCall, CallsLibraryFunctionsWithFloatingPointResults)
{
    Library library;
    ASSERT_TRUE(library.Load("libm.so.6"));
    const CallArgument doubles[] = {1.5, 3};
    EXPECT_EQ(CallWithArguments(library.FindEntry("ldexp"), doubles, CallResult::Double),
              std::bit_cast<std::int64_t>(12.0));
    const CallArgument floats[] = {-2.5f};
    EXPECT_EQ(CallWithArguments(library.FindEntry("fabsf"), floats, CallResult::Float),
              std::bit_cast<std::uint32_t>(2.5f));
    EXPECT_EQ(CallWithArguments(library.FindEntry("absent"), floats), std::nullopt);
}

TEST(ForeignCall, PassesAndReturnsStructures)
{
    const Triple given = {1, 2, 3};
    const auto bytes = std::as_bytes(std::span(&given, 1));
    std::int32_t sum = 0;
    Triple result = {};
    const CallArgument arguments[] = {StructureBytes(bytes.begin(), bytes.end()), std::int64_t(10), &sum};
    ASSERT_TRUE(CallWithArguments(reinterpret_cast<void*>(Scale), arguments, CallResult::Structure,
                                  std::as_writable_bytes(std::span(&result, 1))));
    EXPECT_EQ(sum, 6);
    EXPECT_EQ(result.c, 30);
}
