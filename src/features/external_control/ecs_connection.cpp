#include "features/external_control/ecs_connection.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/strings/mask_passwords.h"
#include "common/system/gui_call.h"
#include "common/system/pass_thread.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/script_kinds.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/program/settings.h"
#include "features/external_control/ecs_modbus.h"
#include "platform/process.h"

using namespace std::chrono_literals;

namespace {

constexpr qsizetype InputCapacity = 1000;
constexpr auto Glance = 20ms;
constexpr auto SendLimit = 4s;
/// While so many commands wait for the GUI thread, text commands wait too.
constexpr int MostQueuedCommands = 200;
/// Far beyond it, so that text commands never hold up Modbus.
constexpr int MostQueuedForModbus = 2000;

/// 0 while it is incomplete.
qsizetype CommandLength(const EcsSettings& settings, const QByteArray& input)
{
    if (settings.commandEnd == EcsCommandEnd::Character)
        return input.indexOf(static_cast<char>(settings.endCharacter)) + 1;
    if (settings.commandEnd == EcsCommandEnd::FixedLength && settings.commandLength > 0)
        return input.size() >= settings.commandLength ? settings.commandLength : 0;
    return input.size();
}

bool AreCommandsQueued(int most)
{
    int count = 0;
    TheCommandQueue().Withdraw([&](const MainFrameCommandInfo&) {
        ++count;
        return false;
    });
    return count >= most;
}

} // namespace

EcsConnection::EcsConnection(platform::TcpSocket socket, EcsUnits& units)
    : m_socket(std::move(socket)), m_units(units), m_thread([this](const std::stop_token& stop) {
          Guarded("EcsConnectionThread", [&] { EcsConnectionThread(stop); });
          m_socket.ShutdownSending();
          m_ended = true;
      })
{
}

void EcsConnection::QueueReply(const QByteArray& bytes)
{
    const std::scoped_lock lock(m_outputLock);
    m_output += bytes;
}

void EcsConnection::EcsConnectionThread(const std::stop_token& stop)
{
    const WorkForOthers forControl;
    WriteTrace(Format("ECS-Connection ThreadID: %d", platform::ThreadId()));
    m_socket.SetKeepAlive();
    const std::stop_callback wake(stop, [this] { m_socket.Interrupt(); });
    std::array<std::uint8_t, InputCapacity> buffer;
    // Input that fills the buffer and still makes no request never will.
    while (!stop.stop_requested() && (m_inputHeld || m_input.size() < InputCapacity) && SendOutput()) {
        std::optional<std::size_t> count = 0;
        if (std::exchange(m_inputHeld, false)) {
            PauseUnlessStopped(stop, Glance);
        } else {
            const std::span room = std::span(buffer).subspan(static_cast<std::size_t>(m_input.size()));
            count = m_socket.Read(room, Glance);
            m_input += QByteArrayView(room.first(count.value_or(0)));
        }
        const auto settings = Settings();
        while (!m_input.isEmpty() && ServeNext(settings->ecs, count.value_or(0) == 0)) {
        }
        if (!count && !m_inputHeld)
            return;
    }
}

bool EcsConnection::ServeNext(const EcsSettings& settings, bool inputPaused)
{
    if (BeginsModbusFrame(m_input)) {
        const std::optional<int> length = ModbusFrameLength(m_input);
        if (settings.protocol == EcsProtocol::Ascii || !length || *length > m_input.size())
            return false;
        if (AreCommandsQueued(MostQueuedForModbus))
            return HoldInput();
        const EcsModbusAnswer answer = ServeEcsModbusFrame(m_units, TakeInput(*length));
        QueueReply(answer.frame);
        if (!answer.scriptText.isEmpty())
            StartScript(settings, answer.scriptText, {});
        return true;
    }

    const bool mayBecomeModbus =
        settings.protocol == EcsProtocol::Both && m_input.size() < ModbusMarkLength && !inputPaused;
    const qsizetype length = CommandLength(settings, m_input);
    if (settings.protocol == EcsProtocol::Modbus || m_input.front() == '\0' || mayBecomeModbus || length == 0)
        return false;
    if (AreCommandsQueued(MostQueuedCommands))
        return HoldInput();
    ServeCommand(settings, TakeInput(length));
    return true;
}

bool EcsConnection::HoldInput()
{
    m_inputHeld = true;
    return false;
}

void EcsConnection::ServeCommand(const EcsSettings& settings, const QByteArray& command)
{
    const QString text = FromCodePage(command);
    WriteTrace(MaskPasswords(text), "ECS");
    StartScript(settings, text, m_id);
    Connected<PluginHooks>().DLLECS(command, m_socket.Descriptor());
}

void EcsConnection::StartScript(const EcsSettings& settings, const QString& text, const QUuid& replyTo) const
{
    if (settings.runScript) {
        PostCommand({.code = MF_CMD_START_SCRIPT,
                     .text1 = settings.script,
                     .text2 = text,
                     .text4 = m_address,
                     .value = static_cast<int>(ExternalControlScript),
                     .projectGuid = replyTo});
    }
}

QByteArray EcsConnection::TakeInput(qsizetype count)
{
    const QByteArray taken = m_input.first(count);
    m_input.remove(0, count);
    return taken;
}

bool EcsConnection::SendOutput()
{
    std::unique_lock lock(m_outputLock);
    const QByteArray output = std::exchange(m_output, {});
    lock.unlock();
    return output.isEmpty() || m_socket.Write(output, SendLimit) == static_cast<std::size_t>(output.size());
}
