#include "drivers/easybus/easybus_link.h"

#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "platform/code_page.h"

#include <array>

namespace {

constexpr int IdTextPieces = 8;

QString ReadIdText(const EasybusLink& link)
{
    QByteArray text;
    for (int piece = 0; piece < IdTextPieces; ++piece) {
        const auto code = static_cast<EasybusCode>(static_cast<int>(EasybusCode::IdText) + piece);
        const EasybusReply reply = link.Ask(code);
        text += static_cast<char>(reply.Byte(7));
        text += static_cast<char>(reply.Byte(6));
    }
    return FromCodePage(text.first(qstrnlen(text, text.size())));
}

} // namespace

EasybusLink::EasybusLink(int index) : EasybusLink(index, GetDevice(index).secAddress) {}

EasybusReply EasybusLink::Ask(EasybusCode code) const
{
    return Exchange(EasybusCommand::Parameter, std::array{static_cast<char>(code), '\0'});
}

EasybusReply EasybusLink::AskWithWord(EasybusCode code, int word, int subValue, int longestReply) const
{
    return Exchange(EasybusCommand::Parameter,
                    std::array{static_cast<char>(code), static_cast<char>(subValue), static_cast<char>(word >> 8),
                               static_cast<char>(word)},
                    longestReply);
}

EasybusReply EasybusLink::AskWithDoubleWord(EasybusCode code, std::uint32_t value) const
{
    constexpr char WideForm = 1;
    return Exchange(EasybusCommand::Parameter,
                    std::array{static_cast<char>(code), WideForm, static_cast<char>(value >> 24),
                               static_cast<char>(value >> 16), static_cast<char>(value >> 8),
                               static_cast<char>(value)});
}

EasybusReply EasybusLink::Exchange(EasybusCommand command, QByteArrayView data, int longestReply) const
{
    FlushDeviceInput(m_index);
    WriteDeviceBytes(m_index, MakeEasybusFrame(m_address, command, data), true);
    QByteArray received;
    EasybusReply reply;
    while (reply.kind == EasybusReply::Kind::Incomplete) {
        const std::optional<QByteArray> block = ReadDeviceExactly(m_index, EasybusBlockSize);
        if (!block)
            break;
        received += *block;
        reply = EasybusReply(received, longestReply);
        if (IsOfAnotherModule(m_index, m_address, reply)) {
            received.clear();
            reply = {};
        }
    }
    return reply;
}

bool IsOfAnotherModule(int deviceIndex, int askedAddress, const EasybusReply& reply)
{
    const int sender = reply.Byte(0);
    if (!reply.IsData() || sender == askedAddress)
        return false;
    for (int index = 0; index < DeviceCount(); ++index) {
        const DeviceInterfaceData& other = GetDevice(index);
        if (other.type == DeviceType::Easybus && other.inUse && other.secAddress == sender &&
            GetDevicePort(index) == GetDevicePort(deviceIndex))
            return true;
    }
    return false;
}

std::optional<EBDeviceSettings> ReadEasybusDeviceInfo(const EasybusLink& link)
{
    if (!link.Ask(EasybusCommand::ReadValue).IsFrame())
        return std::nullopt;
    EBDeviceSettings module;
    module.idText = ReadIdText(link);
    if (const EasybusReply serial = link.Ask(EasybusCommand::ReadSerialNumber); serial.IsData())
        module.serialNumber = serial.SerialNumber();
    const int unit = link.Ask(EasybusCode::Unit).Word();
    if (const EasybusReply type = link.Ask(EasybusCode::MeasurementType); type.IsData())
        module.channels = {{.type = type.Word(), .unit = unit}};

    const EasybusReply layout = link.Ask(EasybusCode::ChannelLayout);
    const EasybusReply logger = link.Ask(EasybusCode::LoggerConfiguration);
    if (!layout.IsFrame() || !logger.IsFrame())
        return std::nullopt;
    // A channel of a larger device tells its place there as a negative number.
    if (const auto place = static_cast<std::int8_t>(layout.Byte(7)); place < 0) {
        module.isMainModule = false;
        module.channelOffset = -place;
    }
    module.hasLogger = logger.IsData();
    module.loggerConfiguration = logger.Word();
    return module;
}
