#pragma once

#include "support/peers.h"

#include <QStringList>

#include <map>
#include <set>

/// A 3706 with its cards, as its command reference describes it. It measures only what it was set up for, and refuses
/// whatever it does not know.
class KE3706Instrument {
public:
    KE3706Instrument() { Serve(); }
    ~KE3706Instrument() { peer.StopServing(); }

    void Serve();

    /// By slot. 0: empty.
    std::map<int, int> cards = {{1, 3721}, {2, 3740}};
    QByteArray identification = "KEITHLEY INSTRUMENTS INC.,MODEL 3706,01234567,01.53a";
    QByteArray lineEnd = "\n";
    /// What a channel measures; others measure their number.
    std::map<int, float> values;
    std::uint32_t counter = 0;
    std::uint32_t digitalInputs = 0;
    bool answersCounter = true;
    bool inSingleBytes = false;

    /// While it is served.
    void SetValue(int channel, float value)
    {
        const std::scoped_lock lock(m_mutex);
        values[channel] = value;
    }

    struct State {
        QStringList refused;
        int resets = 0;
        int port = 0;
        std::set<int> closedRelays;
        QByteArrayList log; ///< Since the last look.
    };
    /// What the commands have led to so far.
    State TakeState();

    TcpPeer peer;

private:
    struct ScanStep {
        int channel = 0;
        QByteArray unit;
    };

    QByteArray Answer(const QByteArray& line);
    std::optional<QByteArray> Execute(const QString& command);
    std::optional<QByteArray> Print(const QString& what) const;
    std::optional<QByteArray> AskPort(const QString& size, int port) const;
    std::optional<QByteArray> PrintBuffer(int count, const QString& what) const;
    bool SetAttribute(const QString& name, QString value);
    bool AddToScan(const QString& channels, const QString& configuration);
    std::vector<int> ChannelsOf(const QString& list) const;
    bool IsInput(int channel) const;
    bool SwitchRelays(const QString& list, bool close);
    QByteArray UnitNow() const;

    std::mutex m_mutex;
    State m_state;
    std::map<QString, QString> m_attributes;
    std::map<QString, std::pair<QString, QByteArray>> m_configurations; ///< Function and unit.
    std::vector<ScanStep> m_scan;
    std::vector<ScanStep> m_buffered;
    int m_capacity = 0;
    bool m_isBinary = false;
};
