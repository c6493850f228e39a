#include "drivers/watch32/watch32_memory.h"

#include "common/format.h"
#include "common/time/time_zone.h"

#include <QtEndian>

#include <cmath>

namespace {

constexpr int FirstSensorCode = 40000;
constexpr int CodesPerSensor = 1000;

struct Measurand {
    int code;
    const char* name;
};

constexpr Measurand Watch32MeasurandNames[] = {
    {100, "Tc"},     {105, "Tf"},     {200, "H_rel"},   {205, "H_abs"}, {210, "Rat"},   {110, "DPc"},   {115, "DPf"},
    {300, "AP_abs"}, {305, "AP_rel"}, {815, "CO2"},     {20200, "BM1"}, {20201, "BM2"}, {101, "TE1c"},  {106, "TE1f"},
    {102, "TE2c"},   {107, "TE2f"},   {10020, "U-Bat"}, {10005, "U1"},  {10015, "U2"},  {10105, "I1"},  {10115, "I2"},
    {111, "TCK1c"},  {116, "TCK1f"},  {112, "TCK2c"},   {117, "TCK2f"}, {113, "TCJ1c"}, {118, "TCJ1f"}, {114, "TCJ2c"},
    {119, "TCJ2f"},  {181, "TCS1c"},  {182, "TCS1f"},   {183, "TCS2c"}, {184, "TCS2f"}, {103, "PT1c"},  {108, "PT1f"},
    {104, "PT2c"},   {109, "PT2f"},
};

/// Takes little-endian numbers off the front. Past the end they are 0, and `failed` is set.
class Bytes {
public:
    explicit Bytes(QByteArrayView bytes) : m_rest(bytes) {}

    template <class Number>
    Number Take()
    {
        if (m_rest.size() < qsizetype{sizeof(Number)}) {
            failed = true;
            m_rest = {};
            return {};
        }
        const auto number = qFromLittleEndian<Number>(m_rest.data());
        m_rest = m_rest.sliced(sizeof(Number));
        return number;
    }

    bool failed = false;

private:
    QByteArrayView m_rest;
};

/// Nothing for an unknown type, which takes no bytes.
std::optional<double> DecodeBinaryValue(int type, Bytes& bytes)
{
    switch (type) {
    case 16:
        return bytes.Take<std::uint8_t>();
    case 17:
        return bytes.Take<std::int8_t>();
    case 18:
        return bytes.Take<std::uint16_t>();
    case 19:
        return bytes.Take<std::int16_t>();
    case 20:
        return bytes.Take<std::uint32_t>();
    case 21:
        return bytes.Take<std::int32_t>();
    case 22:
        return bytes.Take<float>();
    case 23:
        return bytes.Take<double>();
    default:
        return std::nullopt;
    }
}

Watch32DownloadChannel TakeValue(Bytes& bytes)
{
    bytes.Take<std::uint8_t>();
    const bool isInvalid = bytes.Take<std::uint8_t>() != 0;
    const int code = bytes.Take<std::uint16_t>();
    const std::optional<double> value = isInvalid ? std::nullopt : DecodeBinaryValue(bytes.Take<std::uint8_t>(), bytes);
    const bool isGood = value && std::isfinite(*value) && *value < Watch32InvalidValue;
    return {code, isGood ? ScanChannelInfo{.value = static_cast<float>(*value)}
                         : ScanChannelInfo::WithStatus(ValueStatus::Error, Watch32InvalidValue)};
}

} // namespace

std::optional<int> ParseWatch32BlockCount(QByteArrayView payload)
{
    Bytes bytes(payload);
    bytes.Take<std::uint16_t>();
    const auto count = bytes.Take<std::int32_t>();
    return bytes.failed || count < 0 ? std::nullopt : std::optional(count);
}

std::optional<Watch32Block> ParseWatch32Block(QByteArrayView payload)
{
    Bytes bytes(payload);
    Watch32Block block;
    bytes.Take<std::uint16_t>();
    bytes.Take<std::uint8_t>();
    block.isLast = bytes.Take<std::uint8_t>() != 0;
    block.position = bytes.Take<std::int32_t>();
    const auto start = bytes.Take<std::int32_t>();
    bytes.Take<std::int32_t>(); // the end
    const auto interval = bytes.Take<std::int32_t>();
    const int records = bytes.Take<std::uint16_t>();
    for (int record = 0; record < records && !bytes.failed; ++record) {
        Watch32DownloadScan& scan = block.scans.emplace_back();
        scan.time = AddTimeZoneShift(start + static_cast<double>(record) * interval);
        for (int values = bytes.Take<std::uint8_t>(); values > 0 && !bytes.failed; --values)
            scan.channels.push_back(TakeValue(bytes));
    }
    return bytes.failed ? std::nullopt : std::optional(std::move(block));
}

QString Watch32ChannelCodeName(int code)
{
    const bool isSensor = code >= FirstSensorCode;
    const int measurand = isSensor ? (code - FirstSensorCode) % CodesPerSensor : code;
    const auto* const found = std::ranges::find(Watch32MeasurandNames, measurand, &Measurand::code);
    if (found == std::end(Watch32MeasurandNames))
        return QString::number(code);
    return isSensor ? Format("S%d%s", (code - FirstSensorCode) / CodesPerSensor + 1, found->name) : found->name;
}
