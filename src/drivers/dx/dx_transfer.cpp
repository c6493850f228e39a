#include "drivers/dx/dx_transfer.h"

#include "drivers/kit/recorder/recorder_block.h"
#include "engine/devices/connection/device_io.h"

namespace {

constexpr int HeadSize = 8;
constexpr int FlagsOffset = 4;
constexpr char LastBlock = 0x01;
/// What the length counts beside the data: the flags, three bytes, and two behind the data.
constexpr int CountedBesideData = 6;
constexpr int EndSize = 2;

} // namespace

std::optional<DXTransferHead> ReadDXTransferHead(int index)
{
    const std::optional<QByteArray> head = ReadDeviceExactly(index, HeadSize);
    if (!head)
        return std::nullopt;
    const char flags = (*head)[FlagsOffset];
    const auto length = RecorderBlockReader(*head, RecorderBlockReader::OrderOf(flags)).Get<std::int32_t>();
    if (length < 0)
        return std::nullopt;
    return DXTransferHead{std::max(length - CountedBesideData, 0), (flags & LastBlock) != 0};
}

bool SkipDXTransferEnd(int index)
{
    return ReadDeviceExactly(index, EndSize).has_value();
}
