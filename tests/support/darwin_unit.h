#pragma once

// A DARWIN data acquisition unit, as its protocol describes it. What it does not know it refuses.
//
//     DarwinUnit unit;
//     TcpPeer peer;
//     unit.Serve(peer);

#include "support/peers.h"

#include <QByteArrayList>
#include <QMap>

#include <deque>
#include <mutex>
#include <vector>

struct DarwinUnit {
    struct Channel {
        QByteArray name = "001"; ///< Math channels begin with an 'A'.
        int raw = 0;
        unsigned alarms = 0; ///< A digit for each level, the first in the lowest.
        QByteArray unit = "mV";
        int decimals = 1;
        bool skipped = false;
    };

    struct BufferedScan {
        double time = 0;
        int raw = 0;          ///< Of every channel.
        bool damaged = false; ///< Until it is asked for again.
        bool lost = false;    ///< The request for it never arrives.
    };

    struct MemoryFile {
        QByteArray name;
        QByteArray interval = "2S";
        std::vector<std::vector<int>> records;
        bool sendsOnlyHead = false;
    };

    // Set them before the unit is served, or while the mutex is held.
    QByteArray description = "MODEL:\r\nDA100-1\r\nCH:\r\nANALOG 010\r\nMATH 000\r\nOPTION:\r\n";
    /// The lines of the units' modules.
    QByteArray modules = "0 0=INPUT  3B 1=------ 00 2=------ 00 3=------ 00 4=------ 00 5=------ 00\r\n";
    std::vector<Channel> channels;
    QByteArrayList settings; ///< "SR001,VOLT,2V,-20000,20000"
    QByteArray hardware = "01" + QByteArray(192, '0');
    std::deque<BufferedScan> buffer;
    bool fillsBuffer = false; ///< By itself, with what the first channel shows.
    std::vector<MemoryFile> memory;
    double clockError = 0;  ///< Seconds ahead of the program.
    QByteArrayList refused; ///< Commands that begin so are errors.
    std::mutex mutex;

    void Serve(Peer& peer);
    /// On the bus it sends only what it is asked for, and no word about a command.
    QByteArray RespondOnBus(const QByteArray& text);
    /// All since the last call.
    QByteArrayList TakeCommands();
    /// Those of them that begin with one of the words.
    QByteArrayList TakeCommands(const QByteArrayList& words);

private:
    QByteArray Answer(const QByteArray& command);
    QByteArray AnswerData(const QByteArray& command);
    QByteArray AnswerSetup(const QByteArray& command);
    QByteArray AnswerMemory(const QByteArray& command);
    void Append(QByteArray& bytes, int value, int count) const;
    QByteArray Sealed(QByteArray block) const;
    QByteArray NormalBlock(bool math) const;
    void FillBuffer();
    QByteArray NextBuffered(bool again);
    QByteArray BufferedBlock(const BufferedScan& scan) const;
    QByteArray ChannelLines() const;
    std::vector<Channel> Kind(bool math) const;

    QByteArrayList m_commands;
    char m_transfer = '0';
    bool m_triggered = false;
    bool m_lowByteFirst = false;
    bool m_withChecksums = false;
    bool m_buffering = false;
    double m_bufferInterval = 0;
    double m_lastBuffering = 0;
    bool m_withAlarms = false;
    BufferedScan m_last;
};
