#pragma once

#include "features/remote/central/krs_link.h"

#include <memory>

/// Keeps up the link to the central server, from `Start` to `Disconnect`: tests it before use, reports its loss once,
/// and brings it back from a thread of its own. Any thread.
class KRSConnectionManager {
public:
    struct Handlers {
        KRSLink::MessageHandler message;
        /// After every connect, and every ten seconds while the link is up.
        std::function<void()> sendPendingData;
        /// The link is back after an outage.
        std::function<void()> restored;
    };

    explicit KRSConnectionManager(Handlers handlers) : m_handlers(std::move(handlers)) {}
    ~KRSConnectionManager() { Disconnect(); }

    /// With `retry`, five attempts five seconds apart. After a failure it goes on trying in the background.
    bool Start(bool retry);
    void Disconnect();
    bool IsConnected() const { return m_started && !m_failed; }
    bool IsReconnecting() const { return m_failed; }

    /// The reply's payload. It fails at once while the link is down.
    std::optional<QByteArray> Request(const KrsRequest& request);

    /// What `KRSClientInitThread` does every ten seconds.
    void RunPass();

private:
    bool Connect(int attempts);
    bool OpenLink();
    bool EnsureConnected();
    bool AnswersPing() const;
    void NoteLoss(const QString& reason = {});
    std::shared_ptr<KRSLink> Link() const;
    void ReplaceLink(std::shared_ptr<KRSLink> link);

    const Handlers m_handlers;
    mutable std::mutex m_linkLock;
    std::shared_ptr<KRSLink> m_link;
    std::atomic<bool> m_started = false;
    std::atomic<bool> m_failed = false;
    std::atomic<bool> m_connecting = false;
    std::atomic<bool> m_usesPing = true;
    std::atomic<bool> m_echoSeen = false; ///< in this outage
    std::atomic<bool> m_lossReported = false;
    std::atomic<bool> m_versionReported = false;
    std::atomic<double> m_lastTest = 0; ///< on the steady clock

    std::mutex m_threadLock;
    std::jthread m_thread;
};
