#include "drivers/modbus/modbus_driver.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/strings/hex_text.h"
#include "drivers/modbus/modbus_values.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/texts.h"
#include "engine/settings/startup/startup_settings.h"

#include <QtEndian>

#include <bit>

namespace {

constexpr int SerialAttempts = 3;
constexpr int FewestSerialRegisters = 2;

/// The reply to the first probe that gets one. It may well be a refusal, also that of a gateway which does not reach
/// the device, unless the user asks for the test: a project may start without the device.
ModbusReply Probe(const DriverCall& call, const ModbusSettings& settings, std::uint16_t transaction)
{
    std::vector<ModbusBlock> probes{{.start = {ModbusFunction::ReadInputRegisters, 0}, .quantity = 1},
                                    {.start = {ModbusFunction::ReadHoldingRegisters, 0}, .quantity = 1}};
    if (settings.rtu)
        std::swap(probes[0], probes[1]);
    // Some devices are silent when asked for registers that they lack, or for half of a number.
    const auto& readList = settings.editedReadList.empty() ? settings.readList : settings.editedReadList;
    if (!readList.empty())
        probes.push_back(MakeModbusBlocks(std::span(readList).first(1), 1).front());
    for (const ModbusBlock& probe : probes) {
        const auto exchange =
            ModbusExchange::Read(ModbusFraming::Of(call.index), transaction, probe.start, probe.quantity);
        ModbusReply reply = RunModbusExchange(call.index, exchange);
        const bool isUnitAway = reply.verdict == ModbusExchange::Verdict::Refused && exchange.IsUnitAway(reply.bytes);
        if (!reply.bytes.isEmpty() && (call.block.quiet || !isUnitAway))
            return reply;
    }
    return {};
}

QString SerialText(ModbusSerialFormat format, QByteArrayView data)
{
    if (format >= ModbusSerialFormat::FirstText)
        return FromCodePage(data.toByteArray().constData());
    if (format >= ModbusSerialFormat::FirstHex)
        return QString::fromLatin1(BytesToHex(data));
    return QString::number(
        std::rotl(qFromBigEndian<quint32>(data.data()), format == ModbusSerialFormat::Int32 ? 16 : 0));
}

std::optional<QString> ReadSerialNumber(int deviceIndex, const ModbusSettings& settings)
{
    using enum ModbusSerialFormat;
    const ModbusSerialFormat format = settings.serialFormat;
    const ModbusObject object = ModbusObject::Of(settings.serialRegister);
    if (format < Int32 || format > Last || object.IsBit())
        return std::nullopt;
    const ModbusSerialFormat shortest = format >= FirstText ? FirstText : std::min(format, FirstHex);
    const int registers = FewestSerialRegisters + static_cast<int>(format) - static_cast<int>(shortest);
    for (int attempt = 0; attempt < SerialAttempts; ++attempt) {
        TraceModbus(deviceIndex, "Modbus get serial");
        if (const auto data = ModbusReadRegisters(deviceIndex, object.offset, registers, object.function, registers))
            return SerialText(format, *data);
    }
    return std::nullopt;
}

DeviceStatus TestOpenDevice(const DriverCall& call, const ModbusSettings& settings)
{
    const bool zeroFirst = Startup()->deviceMode.Has(DeviceMode::ModbusTransactionIdZero);
    ModbusReply reply = Probe(call, settings, zeroFirst ? 0 : 1);
    if (reply.bytes.isEmpty() && zeroFirst)
        reply = Probe(call, settings, 1);
    if (reply.bytes.isEmpty()) {
        SetLastDeviceError(LoadResourceText(text::TimeoutError));
        return DEV_STATUS_ERROR;
    }
    if (settings.rtu && static_cast<std::uint8_t>(reply.bytes.front()) != call.device.secAddress) {
        SetLastDeviceError(LoadResourceText(text::UnrecognizedDeviceReply));
        return DEV_STATUS_EXCEPTION;
    }
    if (settings.serialFormat == ModbusSerialFormat::None)
        return DEV_STATUS_CONTINUE;
    const std::optional<QString> serial = ReadSerialNumber(call.index, settings);
    if (!serial) {
        SetLastDeviceError("Cannot read serial number");
        return DEV_STATUS_EXCEPTION;
    }
    call.ChangeSettings().serial = *serial;
    return DEV_STATUS_CONTINUE;
}

} // namespace

DriverAnswer ModbusDriver::TestDevice(const DriverCall& call)
{
    TestDeviceLinkCommand(call.block);
    if (call.block.status != DEV_STATUS_CONTINUE)
        return call.block.status;
    const WaitCursor cursor;
    // A device that is measuring is only borrowed, and keeps its connection.
    DeviceMeasurementHooks& measurement = Connected<DeviceMeasurementHooks>();
    if (measurement.SuspendOnline(call.index) && call.device.requestBusy == 0 &&
        SelectDevice(call.index) == OpenResult::Ok)
        FlushDeviceInput(call.index); // notices a peer that has hung up meanwhile
    if (const OpenResult opened =
            OpenDeviceWait(call.index, {.flags = OpenFlag::NonBlocking, .select = true, .waitForDevice = true});
        opened != OpenResult::Ok) {
        DeselectDevice(call.index);
        measurement.ResumeDevice(call.index);
        return opened == OpenResult::LoginRefused ? DEV_STATUS_REFUSED : DEV_STATUS_ERROR;
    }
    const DeviceStatus status = TestOpenDevice(call, SettingsOf(call.own));
    CloseDevice(call.index, {.resume = false});
    measurement.ResumeDevice(call.index);
    return status;
}
