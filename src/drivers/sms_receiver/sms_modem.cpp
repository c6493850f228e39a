#include "drivers/sms_receiver/sms_modem.h"

#include "engine/devices/connection/device_io.h"

namespace {

constexpr int LongestLine = 200;
constexpr int MostLines = 50;

} // namespace

bool IsFinalSMSLine(QByteArrayView line)
{
    const QByteArrayView text = line.trimmed();
    return text == "OK" || text.startsWith("ERROR") || text.startsWith("+CMS ERROR") || text.startsWith("+CME ERROR");
}

std::optional<QByteArray> AskSMSModem(int index, const QByteArray& command)
{
    FlushDeviceInput(index);
    StringToDevice(index, command + "\r\n");
    for (int count = 0; count < MostLines; ++count) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        if (!line || IsFinalSMSLine(*line))
            return line;
    }
    return std::nullopt;
}

std::optional<QByteArray> PrepareSMSModem(int index)
{
    return AskSMSModem(index, "ATE0") ? AskSMSModem(index, "AT+CMGF=0") : std::nullopt;
}
