#include "platform/crash/report_writer.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>

#include <unistd.h>

namespace platform {

void ReportWriter::Write(std::string_view text) const
{
    while (!text.empty()) {
        const ssize_t written = write(m_descriptor, text.data(), text.size());
        if (written <= 0)
            return;
        text.remove_prefix(written);
    }
}

void ReportWriter::Print(const char* pattern, ...) const
{
    std::array<char, 1024> line;
    va_list arguments;
    va_start(arguments, pattern);
    const int length = std::vsnprintf(line.data(), line.size(), pattern, arguments);
    va_end(arguments);
    Write({line.data(), static_cast<std::size_t>(std::clamp<int>(length, 0, line.size() - 1))});
}

} // namespace platform
