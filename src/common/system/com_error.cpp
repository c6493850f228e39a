#include "common/system/com_error.h"

#include "common/format.h"

namespace {

constexpr std::uint32_t ServerExecutionFailed = 0x80080005;
constexpr std::uint32_t RpcServerUnavailable = 0x800706BA;
constexpr std::uint32_t RunAsLogonFailure = 0x8000401A;
constexpr std::uint32_t AccessDenied = 0x80070005;

} // namespace

QString FormatComError(std::uint32_t code)
{
    switch (code) {
    case ServerExecutionFailed:
        return Format("Server execution failed (%X)", code);
    case RpcServerUnavailable:
        return Format("RPC server is unavailable (%X)", code);
    case RunAsLogonFailure:
        return Format("Server: Logon name or password incorrect to start component (%x)", code);
    case AccessDenied:
        return Format("Access denied (%X)", code);
    default:
        return Format("%X", code);
    }
}
