#include "drivers/modbus/modbus_history.h"

#include "common/binary_io.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "drivers/modbus/history_library.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/xnet.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "platform/path_mapper.h"
#include "platform/process.h"

#include <QFile>

namespace {

constexpr int BufferSize = 100000;
constexpr int MaxResultChannels = 1000;
constexpr int MaxPartialReads = 3;

QByteArray FreshLogPath(const QString& deviceName)
{
    if (TraceLevel() == TraceLevelOff)
        return {};
    const QString path = JoinPath(GetFileDirectory(TraceFilePath()), MakeValidFileName(deviceName) + "-DLL.log");
    RemoveFile(path);
    return QFile::encodeName(platform::MapPath(path));
}

} // namespace

ModbusHistory::ModbusHistory(int deviceIndex, const ModbusSettings& settings) : m_device(deviceIndex)
{
    for (const ModbusChannelInfo& entry : settings.readList)
        m_addresses.push_back(entry.address);
    const QString path =
        JoinPath(GetProgramFolders().program, Format("MODBUS-%d.so", GetDevice(deviceIndex).specifier));
    if (!m_addresses.empty() && !GetProgramFolders().program.isEmpty() && m_library.Load(path))
        m_library.Resolve("DLLReadHistory", m_read);
}

bool ModbusHistory::IsReading()
{
    if (m_thread.joinable()) {
        if (m_outcome == Outcome::Running)
            return true;
        m_thread.join();
        const bool partial = m_outcome == Outcome::Partial;
        if (!partial)
            WriteTrace("MODBUS H7");
        WriteTrace(partial ? "MODBUS Partial history read" : "MODBUS H8");
        m_due = partial && ++m_partialReads < MaxPartialReads;
        FlushDeviceInput(m_device);
        DeselectDevice(m_device);
    }
    const std::shared_ptr<XNet> link = m_due ? GetDeviceNetConnection(m_device) : nullptr;
    if (!link || !link->IsConnected())
        return false;
    // Other devices may share the connection.
    if (const OpenResult selected = SelectDevice(m_device); selected != OpenResult::Ok)
        return selected == OpenResult::Busy;
    m_due = false;
    m_outcome = Outcome::Running;
    WriteTrace("MODBUS H1");
    m_thread = std::jthread([this, link] {
        platform::SetThreadName("ModbusThread");
        WriteTrace("MODBUS H2");
        m_outcome = Guarded(
            "ModbusThread", [&] { return Read(link->Descriptor()); }, Outcome::Partial);
        WriteTrace("MODBUS H6");
    });
    return true;
}

ModbusHistory::Outcome ModbusHistory::Read(int socket)
{
    const DeviceInterfaceData& device = GetDevice(m_device);
    QByteArray result(BufferSize, '\0');
    WriteTrace("MODBUS H3");
    QByteArray logPath = FreshLogPath(device.name);
    std::vector<std::int32_t> addresses = m_addresses;
    void* pointers[ZELK_HISTORY_POINTERS] = {result.data(), addresses.data(), logPath.data()};
    std::int32_t numbers[ZELK_HISTORY_NUMBERS] = {BufferSize, socket,
                                                  std::bit_cast<std::int32_t>(static_cast<float>(device.timeout)),
                                                  static_cast<std::int32_t>(addresses.size())};
    std::int32_t reserved = 0;
    m_read(pointers, numbers, &reserved);
    WriteTrace("MODBUS H4");
    const Outcome outcome = Import(result);
    WriteTrace("MODBUS H5");
    return outcome;
}

ModbusHistory::Outcome ModbusHistory::Import(const QByteArray& result) const
{
    const auto number = [&](int offset) { return LoadLe<std::int32_t>(result.data() + offset); };
    const int channels = number(ZELK_HISTORY_CHANNEL_COUNT);
    const int length = number(ZELK_HISTORY_DATA_LENGTH);
    if (channels < 0 || channels > MaxResultChannels || length < 0 || length > BufferSize - ZELK_HISTORY_DATA) {
        WriteLogLine("DLLReadHistory: impossible counts for " + GetDevice(m_device).name);
        return Outcome::Partial;
    }
    if (channels > 0 && number(ZELK_HISTORY_DELIVERED) > 0) {
        GapData gap{.deviceIndex = m_device,
                    .blocks = result.mid(ZELK_HISTORY_DATA, length),
                    .scanInterval = GetDevice(m_device).sampleInterval};
        for (int index = 0; index < channels; ++index)
            gap.channelNames +=
                QString::number(LoadLe<std::uint16_t>(result.data() + ZELK_HISTORY_CHANNELS + 2 * index));
        if (!CreateGapDataProject(gap)) {
            WriteLogLine("History data could not be filed for " + GetDevice(m_device).name);
            return Outcome::Partial;
        }
    }
    const bool partial = number(ZELK_HISTORY_DELIVERED) < number(ZELK_HISTORY_DUE) || number(ZELK_HISTORY_ABORTED) != 0;
    return partial ? Outcome::Partial : Outcome::Complete;
}
