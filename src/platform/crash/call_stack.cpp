#include "platform/crash/call_stack.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstring>

#include <backtrace.h>
#include <dlfcn.h>
#include <unwind.h>

// libiberty's header would otherwise declare basename() against the C library's.
#define HAVE_DECL_BASENAME 1
#include <libiberty/demangle.h>

namespace platform {

namespace {

backtrace_state* symbols = nullptr;

void IgnoreError(void*, const char*, int) {}

/// A text of fixed room; what does not fit is cut.
template <std::size_t Size>
struct FixedText {
    std::array<char, Size> characters{};
    std::size_t length = 0;

    void Append(std::string_view text)
    {
        length += text.copy(characters.data() + length, Size - 1 - length);
        characters[length] = '\0';
    }
};

struct FrameName {
    FixedText<160> location;
    FixedText<400> function;
    int templateDepth = 0;
    std::uintptr_t start = 0;
};

const char* FileNameOf(const char* path)
{
    const char* slash = std::strrchr(path, '/');
    return slash ? slash + 1 : path;
}

/// Template arguments would make most lines too long to read.
void AppendWithoutTemplateArguments(const char* piece, std::size_t length, void* context)
{
    auto& frame = *static_cast<FrameName*>(context);
    for (const char character : std::string_view(piece, length)) {
        const std::string_view soFar(frame.function.characters.data(), frame.function.length);
        if (character == '<' && !soFar.ends_with("operator") && !soFar.ends_with("operator<"))
            ++frame.templateDepth;
        else if (frame.templateDepth == 0)
            frame.function.Append({&character, 1});
        else if (character == '>')
            --frame.templateDepth;
    }
}

void TakeSymbol(void* context, std::uintptr_t, const char* name, std::uintptr_t start, std::uintptr_t)
{
    auto& frame = *static_cast<FrameName*>(context);
    if (!name)
        return;
    frame.start = start;
    if (!cplus_demangle_v3_callback(name, DMGL_PARAMS | DMGL_RET_DROP, AppendWithoutTemplateArguments, &frame)) {
        frame.function = {};
        frame.function.Append(name);
    }
}

/// Called for each function inlined at the address; the last call names the line in the frame's own function.
int TakeSourceLine(void* context, std::uintptr_t, const char* file, int line, const char*)
{
    auto& location = static_cast<FrameName*>(context)->location;
    if (file) {
        std::snprintf(location.characters.data(), location.characters.size(), "%s(%d)", FileNameOf(file), line);
        location.length = std::strlen(location.characters.data());
    }
    return 0;
}

FrameName FormatSymbol(void* address)
{
    FrameName frame;
    const auto code = reinterpret_cast<std::uintptr_t>(address);
    if (symbols) {
        backtrace_syminfo(symbols, code, TakeSymbol, IgnoreError, &frame);
        backtrace_pcinfo(symbols, code, TakeSourceLine, IgnoreError, &frame);
    }
    if (frame.location.length == 0) {
        Dl_info module{};
        frame.location.Append(dladdr(address, &module) && module.dli_fname ? FileNameOf(module.dli_fname) : "");
        frame.location.Append("(?)");
    }
    return frame;
}

_Unwind_Reason_Code AddFrame(_Unwind_Context* context, void* target)
{
    auto& stack = *static_cast<CallStack*>(target);
    int interrupted = 0;
    const std::uintptr_t address = _Unwind_GetIPInfo(context, &interrupted);
    if (stack.count == 0 && !interrupted)
        return _URC_NO_REASON;
    if (address == 0 && stack.count > 0)
        return _URC_END_OF_STACK;
    // A return address may already belong to the next line.
    stack.frames[stack.count++] = reinterpret_cast<void*>(interrupted ? address : address - 1);
    return stack.count < std::ssize(stack.frames) ? _URC_NO_REASON : _URC_END_OF_STACK;
}

} // namespace

void InitSymbols()
{
    symbols = backtrace_create_state("/proc/self/exe", false, IgnoreError, nullptr);
    CallStack warmUp;
    CaptureInterruptedStack(warmUp);
}

void CaptureInterruptedStack(CallStack& stack)
{
    stack.count = 0;
    _Unwind_Backtrace(AddFrame, &stack);
}

void WriteCallStack(const ReportWriter& report, const CallStack& stack)
{
    int widest = 0;
    for (int index = 0; index < stack.count; ++index)
        widest = std::max(widest, static_cast<int>(FormatSymbol(stack.frames[index]).location.length));
    for (int index = 0; index < stack.count; ++index) {
        const FrameName frame = FormatSymbol(stack.frames[index]);
        const auto address = reinterpret_cast<std::uintptr_t>(stack.frames[index]);
        report.Print("        %-*s : ", widest, frame.location.characters.data());
        if (frame.function.length > 0)
            report.Print("%s + %zu bytes\r\n", frame.function.characters.data(), address - frame.start);
        else
            report.Print("0x%08zX()\r\n", address);
    }
}

} // namespace platform
