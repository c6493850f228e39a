#pragma once

#include "features/external_control/ecs_units.h"
#include "platform/io/tcp_socket.h"

#include <QUuid>

#include <atomic>
#include <thread>

struct EcsSettings;

/// One controller's connection, served by a thread of its own until either side ends it.
class EcsConnection {
public:
    EcsConnection(platform::TcpSocket socket, EcsUnits& units);

    /// The scripts that its text commands start carry it.
    const QUuid& Id() const { return m_id; }
    bool HasEnded() const { return m_ended; }
    void RequestStop() { m_thread.request_stop(); }
    /// Any thread.
    void QueueReply(const QByteArray& bytes);

private:
    void EcsConnectionThread(const std::stop_token& stop);
    /// False when the input holds no whole request that the settings allow.
    bool ServeNext(const EcsSettings& settings, bool inputPaused);
    /// Until fewer commands wait for the GUI thread.
    bool HoldInput();
    void ServeCommand(const EcsSettings& settings, const QByteArray& command);
    void StartScript(const EcsSettings& settings, const QString& text, const QUuid& replyTo) const;
    QByteArray TakeInput(qsizetype count);
    bool SendOutput();

    platform::TcpSocket m_socket;
    EcsUnits& m_units;
    const QString m_address = m_socket.PeerAddress();
    const QUuid m_id = QUuid::createUuid();
    QByteArray m_input;
    bool m_inputHeld = false;
    std::mutex m_outputLock;
    QByteArray m_output;
    std::atomic<bool> m_ended = false;
    std::jthread m_thread;
};
