#pragma once

// A paperless recorder, as its protocol describes it. What it does not know it refuses.
//
//     DXRecorder recorder;
//     TcpPeer peer;
//     recorder.Serve(peer);

#include "support/peers.h"

#include <QByteArrayList>
#include <QMap>

#include <mutex>
#include <optional>
#include <vector>

struct DXRecorder {
    struct Channel {
        int number = 1;
        QByteArray unit = "V";
        int decimals = 1;
        bool skipped = false;
        QByteArray range = "VOLT,20V,-20000,20000";
        unsigned alarms = 0; ///< A digit for each level, the first in the lowest.
        /// Without it the channel shows the scan's second, of which it keeps the last four digits.
        std::optional<std::int64_t> raw = {};
    };

    enum State {
        Recording = 2,
        Computing = 4
    };

    // Set them before the recorder is served, or while the mutex is held.
    QByteArray model = "DX2000";
    std::vector<Channel> channels = {{1}, {2}, {101}};
    bool littleEndian = false;
    /// The prompts of the login on the network, the greeting first, and what they want to hear.
    QList<std::pair<QByteArray, QByteArray>> prompts = {{"E1 400 User", "admin"}};
    char userLevel = 'A';
    QByteArray output = "ETHERNET";
    int state = 0;
    double clockError = 0; ///< Seconds ahead of the program.
    /// What it holds: "SA1,1" is "ON,H,150", "BD1" is "5".
    QMap<QByteArray, QByteArray> settings;
    QByteArray setup = "UA\r\n";
    QMap<QByteArray, QByteArrayList> directories; ///< By their command.
    QMap<QByteArray, QByteArray> files;           ///< By their command.
    QMap<QByteArray, QByteArray> answers;         ///< For commands that begin so, before all else.
    std::mutex mutex;

    void Serve(Peer& peer);
    /// The answer to a command.
    QByteArray Respond(const QByteArray& request);
    /// All since the last call.
    QByteArrayList TakeCommands();
    /// Those of them that begin with one of the words.
    QByteArrayList TakeCommands(const QByteArrayList& words);

    /// The value of a channel without `raw`.
    static int RawAt(std::int64_t second) { return static_cast<int>(second % 10000); }

private:
    bool IsLarge() const { return model.endsWith("000") && !IsCX(); }
    bool IsCX() const { return model.startsWith("CX"); }
    bool IsComputed(int number) const { return number > (IsLarge() ? 100 : 30); }
    std::int64_t Now() const;
    std::vector<Channel> UpTo(const QByteArray& lastNumber) const;
    bool IsLoggedIn();

    QByteArray Answer(const QByteArray& command);
    QByteArray AnswerPrompt(const QByteArray& word);
    QByteArray AnswerQuery(const QByteArray& command);
    QByteArray Store(const QByteArray& command);
    QByteArray SystemFile() const;
    QByteArray ChannelList(const QByteArray& lastNumber) const;
    QByteArray RangeOf(const QByteArray& number) const;
    QByteArray Scans(const QByteArray& lastNumber, int count) const;
    QByteArray NewScans(const QByteArray& lastNumber, int most);
    QByteArray NextBlock();

    QByteArrayList m_commands;
    TcpPeer* m_network = nullptr;
    int m_connection = 0;
    qsizetype m_prompt = 0;
    QByteArray m_unsentFile;
    std::int64_t m_handedOut = 0; ///< The second of the last scan that "GETNEW" has given.
};
