#pragma once

// Instruments with plug-in cards that take lines of text, as their command sets describe them. They keep their state,
// measure only what they were set up for, and refuse what they do not know.
//
//     SwitchUnit unit;
//     TcpPeer peer;
//     unit.Serve(peer);

#include "support/peers.h"

#include <QByteArrayList>
#include <QRegularExpression>

#include <map>
#include <mutex>
#include <set>
#include <vector>

class ScpiInstrument {
public:
    virtual ~ScpiInstrument() = default;

    void Serve(Peer& peer);
    /// For a transport that is no `Peer`: takes a message of several lines.
    QByteArray Respond(const QByteArray& message);
    /// The commands that it did not know or could not obey, since the last call.
    QByteArrayList TakeRefused();
    /// How often it got a command that begins so.
    int CountOf(const QByteArray& start);

    // Set them before the instrument is served, or while the mutex is held.
    QByteArray identification;
    std::map<int, double> values;    ///< By channel; others show their number.
    std::set<QByteArray> unanswered; ///< Queries that get no reply.
    bool inSingleBytes = false;      ///< How replies arrive.
    QByteArray lineEnd = "\n";       ///< Of replies.
    std::recursive_mutex mutex;

protected:
    using Words = QStringList;
    /// Gets what the pattern's groups have caught. Returns the reply, if it is a query.
    using Handler = std::function<QByteArray(const Words&)>;

    void Know(const QString& pattern, Handler handler);
    /// For a command that changes nothing here.
    void Accept(const QString& pattern);
    /// Says that the present command cannot be obeyed.
    void Refuse() { m_refuses = true; }
    virtual void NoteError() {}

    /// "@101:103,105"
    static std::vector<int> ChannelsOf(const QString& list);
    QByteArray ValueOf(int channel) const;

private:
    QByteArray Answer(const QByteArray& line);

    std::vector<std::pair<QRegularExpression, Handler>> m_commands;
    QByteArrayList m_received;
    QByteArrayList m_refused;
    bool m_refuses = false;
};

/// A 34970A.
class SwitchUnit : public ScpiInstrument {
public:
    SwitchUnit();

    std::map<int, QByteArray> cards;   ///< By slot, such as "34901A".
    int portValue = 5;                 ///< Of every digital port.
    int total = 1234;                  ///< Of every totalizer.
    QString voltageRange = "+1.0E+01"; ///< It chooses that by itself.
    QByteArray memory;                 ///< What its own scans have left, as one line.
    int memoryPoints = 0;

private:
    bool HasInput(int channel) const;
    QByteArray Scan() const;

    std::map<int, QString> m_functions;
    std::map<int, QString> m_thermocouples; ///< "K"
    std::vector<int> m_scanList;
    std::map<QString, bool> m_format;
    QByteArray m_lastScan;
};

/// A 2700, 2701 or 2750.
class ScannerMultimeter : public ScpiInstrument {
public:
    ScannerMultimeter();

    static constexpr int LongestBuffer = 55000; ///< In readings.

    QByteArray cards = "7700,NONE"; ///< By slot.
    bool frontInputs = false;
    std::uint32_t inputLines = 0x8001;
    std::int64_t count = 70000;
    QByteArrayList buffer;     ///< A line for each stored reading: "+1.0E+00VDC;12:34:56.78,26-Dec-2026;101".
    int bufferStops = 1 << 20; ///< From this reading on it does not answer.

    // What was switched.
    std::set<int> closedRelays;
    std::map<int, std::uint32_t> ports; ///< By channel, also the analog outputs in millivolts.
    int pattern = -1;

protected:
    void NoteError() override { ++m_errors; }

private:
    QByteArray Read() const;
    QByteArray Stored(int first, int number) const;

    std::map<int, QString> m_functions;
    std::vector<int> m_scanList;
    QStringList m_elements;
    int m_samples = 1;
    int m_bufferSize = 100;
    bool m_scans = false;
    int m_errors = 0;
};
