#pragma once

// A chart recorder on a serial line, as its protocol describes it. A command has no answer; ESC S asks how it went.
//
//     StandardRecorder recorder{.model = StandardRecorder::UR1000};
//     PtyPeer peer(9);
//     recorder.Serve(peer);

#include "support/peers.h"

#include <QByteArrayList>

#include <mutex>
#include <vector>

struct StandardRecorder {
    enum Model {
        HR2300,
        HR2500,
        LR8100,
        UR1000
    };

    struct Channel {
        int raw = 0;
        unsigned alarms = 0; ///< A digit for each level, the first in the lowest.
        QByteArray unit = "V";
        int decimals = 1;
        bool skipped = false;
    };

    // Set them before the recorder is served, or while the mutex is held.
    Model model = HR2300;
    std::vector<Channel> channels = {{125}, {-5}};
    QByteArrayList setup;  ///< "SR01,VOLT,2V,-2000,2000"
    double clockError = 0; ///< Seconds ahead of the program.
    QByteArray refused;    ///< A command that begins so is an error.
    QByteArray scan;       ///< In place of the right one.
    std::mutex mutex;

    void Serve(Peer& peer);
    QByteArray RespondOnBus(const QByteArray& text);
    /// All since the last call, without the questions for the status.
    QByteArrayList TakeCommands();

private:
    QByteArray Answer(const QByteArray& command);
    QByteArray Number(int channel) const;
    QByteArray Scan(int count) const;
    QByteArray UnitLines() const;

    QByteArrayList m_commands;
    QByteArray m_status = "ER00\r\n";
    char m_transfer = '0';
    bool m_triggered = false;
    bool m_formatChosen = false;
};
