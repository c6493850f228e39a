#pragma once

#include <string_view>

namespace platform {

/// Appends to a crash report without the heap and without a lock, since a crash may have left either broken.
class ReportWriter {
public:
    explicit ReportWriter(int descriptor) : m_descriptor(descriptor) {}

    void Write(std::string_view text) const;
    /// The C library's printf, cut at 1023 characters. No floating-point conversions: they may allocate.
    [[gnu::format(printf, 2, 3)]] void Print(const char* pattern, ...) const;

private:
    int m_descriptor;
};

} // namespace platform
