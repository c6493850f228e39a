#include "drivers/darwin/darwin_setup.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/time/waits.h"
#include "drivers/darwin/darwin_link.h"
#include "drivers/darwin/darwin_set_file.h"
#include "drivers/darwin/texts.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/maker_setups.h"
#include "drivers/kit/management/texts.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/config/setup_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/settings/program/settings.h"

#include <QScopeGuard>

#include <map>

namespace {

constexpr double LineTimeout = 5;
/// The system checks and stores its equipment.
constexpr double StoreTimeout = 90;
constexpr int PauseBeforeTransfer = 1000;
constexpr int LongestLine = 470;
constexpr int MostLines = 100'000;
constexpr int Complete = 100;

/// Of the files of the maker's program.
QString MakerExtension(DeviceType type)
{
    return type == DeviceType::DA100 ? "ast" : type == DeviceType::DC100 ? "cst" : "rst";
}

std::optional<QByteArray> ReadLine(int index)
{
    std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
    while (line && (line->endsWith('\n') || line->endsWith('\r')))
        line->chop(1);
    return line;
}

std::optional<QByteArray> Ask(int index, const QByteArray& command)
{
    FlushDeviceInput(index);
    StringToDevice(index, command + "\r\n");
    return ReadLine(index);
}

bool IsRefusal(const QByteArray& answer)
{
    return answer.mid(1, 1) == "1";
}

/// The open device, out of the measurement and in its transfer mode, while this lives.
class SetupTransferMode {
public:
    explicit SetupTransferMode(int index) : m_index(index)
    {
        SuspendOnline(index);
        m_opened.emplace(index, LineTimeout);
        m_entered = *m_opened && Ask(index, "_B1");
    }
    ~SetupTransferMode()
    {
        if (m_entered) {
            Ask(m_index, "_B0");
            ReadyDarwinForPolls(m_index);
        }
        m_opened.reset();
        ResumeDevice(m_index);
    }
    SetupTransferMode(const SetupTransferMode&) = delete;
    SetupTransferMode& operator=(const SetupTransferMode&) = delete;

    explicit operator bool() const { return m_entered; }

private:
    const int m_index;
    std::optional<OpenedDevice> m_opened;
    bool m_entered = false;
};

// Receiving

std::optional<DarwinEquipment> ReadEquipment(int index)
{
    const std::optional<QByteArray> hardware = Ask(index, "_H");
    const std::optional<QByteArray> options = hardware ? Ask(index, "_X") : std::nullopt;
    const std::optional<QByteArray> details = options ? Ask(index, "_TD") : std::nullopt;
    return details ? std::optional(DarwinEquipment{*hardware, *options, *details}) : std::nullopt;
}

/// The lines of the answer that `isWanted`, joined.
template <class Test>
std::optional<QByteArray> CollectLines(int index, const QByteArray& query, const Test& isWanted)
{
    QByteArray text;
    std::optional<QByteArray> line = Ask(index, query);
    for (int count = 0; line && count < MostLines; ++count, line = ReadLine(index)) {
        if (line->startsWith("END"))
            return text;
        if (isWanted(*line))
            text += *line;
    }
    return std::nullopt;
}

int ProgressAt(const QByteArray& line, int before)
{
    static const std::map<QByteArray, int> marks = {{"SR", 50}, {"SN", 60}, {"SA", 70},
                                                    {"SG", 80}, {"SV", 90}, {"MH", Complete}};
    const auto mark = marks.find(line.left(2));
    return mark == marks.end() ? before : mark->second;
}

TransferResult ReadSetupLines(int index, const QByteArrayList& queries, BusyWindow& window, QByteArrayList& lines)
{
    int progress = 40;
    for (const QByteArray& query : queries) {
        std::optional<QByteArray> line = Ask(index, query);
        for (; line && !line->startsWith("EN"); line = ReadLine(index)) {
            if (lines.size() >= MostLines)
                return TransferResult::Failed;
            if (!line->isEmpty())
                lines += *line;
            progress = ProgressAt(*line, progress);
            if (!window.Update(progress)) {
                DrainDeviceInput(index);
                return TransferResult::Cancelled;
            }
        }
        if (!line)
            return TransferResult::Failed;
    }
    return TransferResult::Done;
}

TransferResult ReadDarwinSetFile(int index, DarwinSetFile& set)
{
    constexpr int EquipmentRead = 10;
    constexpr int VersionsRead = 30;
    constexpr int MarkColumn = 4;
    BusyWindow window(text::ReceivingSetup, Complete);
    const SetupTransferMode transfer(index);
    const std::optional<DarwinEquipment> equipment = transfer ? ReadEquipment(index) : std::nullopt;
    if (!equipment)
        return TransferResult::Failed;
    window.Update(EquipmentRead);
    SleepMilliseconds(PauseBeforeTransfer);
    const auto versions =
        CollectLines(index, "_V", [](const QByteArray& line) { return line.mid(MarkColumn, 1) == "M"; });
    window.Update(VersionsRead);
    const auto types = versions ? CollectLines(index, "_C",
                                               [](const QByteArray& line) {
                                                   return line.startsWith("LE") && line.mid(MarkColumn, 1) == "T";
                                               })
                                : std::nullopt;
    if (!types)
        return TransferResult::Failed;
    set.systemBlock = equipment->SystemBlock();
    set.lines = {'!' + equipment->options + *versions + *types};
    return ReadSetupLines(index, equipment->SetupQueries(), window, set.lines);
}

// Sending

class SetSender {
public:
    SetSender(int index, const DarwinSetFile& set)
        : m_index(index), m_set(set), m_window(text::SendingSetup, static_cast<double>(set.lines.size()))
    {
    }

    TransferResult Send(SetupPart part)
    {
        const SetupTransferMode transfer(m_index);
        if (!transfer || !Ask(m_index, "IM0"))
            return TransferResult::Failed;
        const qsizetype standard = m_set.StandardPart();
        TransferResult result = part == SetupPart::Standard ? TransferResult::Done : SendBasePart(standard);
        if (result != TransferResult::Done || part == SetupPart::Base)
            return result;
        const qsizetype refusedBefore = refused.size();
        result = SendLines(standard, m_set.lines.size());
        return result == TransferResult::Done && refused.size() > refusedBefore ? TransferResult::Failed : result;
    }

    QStringList refused;

private:
    /// The system takes over nothing of it unless all has come. It may refuse the settings of equipment that it lacks.
    TransferResult SendBasePart(qsizetype end)
    {
        const RaisedTimeout storing(m_index, StoreTimeout);
        const std::optional<QByteArray> begun = end < m_set.lines.size() ? Ask(m_index, "DS1") : std::nullopt;
        if (!begun || IsRefusal(*begun))
            return TransferResult::Failed;
        const TransferResult result = SendLines(0, end);
        const std::optional<QByteArray> stored = Ask(m_index, result == TransferResult::Done ? "XE0001" : "XE0000");
        return stored && !IsRefusal(*stored) ? result : TransferResult::Failed;
    }

    TransferResult SendLines(qsizetype from, qsizetype to)
    {
        for (qsizetype at = from; at < to; ++at) {
            const QByteArray& line = m_set.lines[at];
            if (!m_window.Update(static_cast<double>(at)))
                return TransferResult::Cancelled;
            if (line.startsWith('!'))
                continue;
            const std::optional<QByteArray> answer = Ask(m_index, line);
            if (!answer)
                return TransferResult::Failed;
            if (IsRefusal(*answer)) {
                refused += FromCodePage(line + "  --> " + *answer);
                WriteTrace(refused.last(), GetDevice(m_index).name);
            }
        }
        return TransferResult::Done;
    }

    const int m_index;
    const DarwinSetFile& m_set;
    BusyWindow m_window;
};

DeviceStatus SendSet(int index, const QByteArray& file)
{
    const std::optional<DarwinSetFile> set = DarwinSetFile::Read(file);
    TransferResult result = TransferResult::Failed;
    QStringList refused;
    if (set) {
        const SetupPart part = AskSetupPart();
        if (part == SetupPart::None)
            return DEV_STATUS_CANCELLED;
        SetSender sender(index, *set);
        result = sender.Send(part);
        refused = sender.refused;
    }
    if (result == TransferResult::Failed)
        ServiceMessage(text::DarwinSetupNotSent);
    if (!refused.isEmpty())
        Connected<SetupReports>().ShowErrors(refused);
    return ToDeviceStatus(result);
}

bool HasOldFormat(const QByteArray& file)
{
    const qsizetype data = file.indexOf("\nsetup data:");
    return file.first(data < 0 ? file.size() : data).contains(QByteArray("\n") + LocalConfigKey);
}

} // namespace

DeviceStatus ExportDarwinSetup(const DriverCall& call)
{
    const QString path = ReceivedSetupPath();
    DarwinSetFile set;
    TransferResult result = ReadDarwinSetFile(call.index, set);
    if (result == TransferResult::Done && !WriteWholeFile(path, set.Write()))
        result = TransferResult::Failed;
    UnlockRemoteDevice(call.index);
    call.block.status = ToDeviceStatus(result);
    AskDeviceSetupFileName(call.block, path, {.extension = MakerExtension(call.device.type)});
    return call.block.status;
}

DeviceStatus RestoreDarwinSetup(const DriverCall& call)
{
    if (IsDeviceInUse(call.index) && AskQuestion(Format(text::SetupOfDeviceInUse, call.device.name)) != REQ_CONFIRMED)
        return DEV_STATUS_CANCELLED;
    const QString path = SelectDeviceSetupFile(call.index, text::SendSetup, ";*." + MakerExtension(call.device.type));
    if (path.isEmpty())
        return DEV_STATUS_CANCELLED;
    call.block.fileName = path;
    const std::optional<QByteArray> file = ReadWholeFile(path);
    if (!file || !CheckDeviceSetupFile(path, call.device.type))
        return DEV_STATUS_EXCEPTION;
    if (!CheckDeviceCommunication(call.index, TestReport::OnFailure))
        return DEV_STATUS_ERROR;
    if (HasOldFormat(*file))
        return ToDeviceStatus(SendSetupFileToDevice(path, call.index, {.agreed = true, .refresh = true}));
    const DeviceStatus status = SendSet(call.index, FindDeviceSetupData(*file).value_or(*file).toByteArray());
    QueryDeviceInfo(call.index);
    return status;
}

DeviceStatus EditDarwinSetup(const DriverCall& call)
{
    const DeviceType type = call.block.fileName.isEmpty() ? call.device.type : call.block.deviceType;
    const QString extension = MakerExtension(type);
    if (call.block.fileName.isEmpty())
        call.block.fileName = SelectDeviceSetupFile(call.index, text::EditSetup, ";*." + extension);
    if (call.block.fileName.isEmpty())
        return DEV_STATUS_CANCELLED;
    const std::optional<QByteArray> file = ReadWholeFile(call.block.fileName);
    if (file && file->startsWith("ZELK") && HasOldFormat(*file)) {
        ServiceMessage(text::OldSetupFormat);
        return DEV_STATUS_EXCEPTION;
    }
    return EditInMakerProgram(call, type,
                              {.path = JoinPath(Settings()->folders.darwinSetupProgram, "DWSettingE.exe"),
                               .notFound = text::DarwinSetupProgramNotFound,
                               .extension = extension,
                               .patterns = ";*." + extension});
}
