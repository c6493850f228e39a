#include "drivers/opc_ua/client/status.h"

#include "common/format.h"

namespace opcua {
namespace {

struct StatusName {
    StatusCode status;
    const char* name;
};

constexpr StatusName Names[] = {
    {Good, "Good"},
    {0x80010000, "BadUnexpectedError"},
    {0x80020000, "BadInternalError"},
    {0x80030000, "BadOutOfMemory"},
    {0x80040000, "BadResourceUnavailable"},
    {0x80050000, "BadCommunicationError"},
    {BadDecodingError, "BadDecodingError"},
    {BadUnknownResponse, "BadUnknownResponse"},
    {BadTimeout, "BadTimeout"},
    {0x800B0000, "BadServiceUnsupported"},
    {0x800C0000, "BadShutdown"},
    {0x800D0000, "BadServerNotConnected"},
    {0x800E0000, "BadServerHalted"},
    {0x80100000, "BadTooManyOperations"},
    {0x80120000, "BadCertificateInvalid"},
    {BadSecurityChecksFailed, "BadSecurityChecksFailed"},
    {0x801F0000, "BadUserAccessDenied"},
    {0x80200000, "BadIdentityTokenInvalid"},
    {0x80210000, "BadIdentityTokenRejected"},
    {0x80220000, "BadSecureChannelIdInvalid"},
    {0x80250000, "BadSessionIdInvalid"},
    {0x80260000, "BadSessionClosed"},
    {0x80330000, "BadNodeIdInvalid"},
    {0x80340000, "BadNodeIdUnknown"},
    {0x803A0000, "BadNotReadable"},
    {0x803B0000, "BadNotWritable"},
    {0x803C0000, "BadOutOfRange"},
    {0x80550000, "BadSecurityPolicyRejected"},
    {0x80560000, "BadTooManySessions"},
    {0x80730000, "BadWriteNotSupported"},
    {0x80740000, "BadTypeMismatch"},
    {BadTcpEndpointUrlInvalid, "BadTcpEndpointUrlInvalid"},
    {BadNotConnected, "BadNotConnected"},
    {BadConnectionClosed, "BadConnectionClosed"},
    {BadRequestTooLarge, "BadRequestTooLarge"},
    {BadResponseTooLarge, "BadResponseTooLarge"},
};

} // namespace

QString StatusText(StatusCode status)
{
    constexpr StatusCode CodeBits = 0xFFFF0000;
    for (const StatusName& known : Names) {
        if (known.status == (status & CodeBits))
            return known.name;
    }
    return Format("0x%08X", status);
}

} // namespace opcua
