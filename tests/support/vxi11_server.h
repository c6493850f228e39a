#pragma once

#include "platform/io/fixed_ports.h"
#include "support/peers.h"

#include <QDataStream>

/// An instrument behind VXI-11 on the loopback, with a port mapper in place of port 111. Written from the protocol's
/// description; it shares no code with the program's client.
class Vxi11Server {
public:
    static constexpr quint32 LongestWrite = 1024;
    static constexpr quint32 LongestRead = 700;

    /// `instrument` gets each whole message. Its reply waits to be read; without one a read times out.
    explicit Vxi11Server(Peer::Responder instrument) : m_instrument(std::move(instrument)) { Serve(); }
    ~Vxi11Server() { Vanish(); }

    int MapperPort() const { return m_mapper.Port(); }
    int OpenLinks() const { return m_links; }
    void Vanish()
    {
        m_mapper.Vanish();
        m_core.Vanish();
    }
    void Return()
    {
        m_mapper.Return();
        m_core.Return();
        Serve();
    }

private:
    static constexpr quint32 LastFragment = 0x80000000;

    void Serve()
    {
        for (TcpPeer* peer : {&m_mapper, &m_core}) {
            peer->Serve([this, input = QByteArray()](const QByteArray& piece) mutable { return Take(input += piece); },
                        "");
        }
    }

    static QByteArray Words(std::initializer_list<quint32> words)
    {
        QByteArray bytes;
        QDataStream out(&bytes, QIODevice::WriteOnly);
        for (const quint32 word : words)
            out << word;
        return bytes;
    }

    QByteArray Take(QByteArray& input)
    {
        QByteArray output;
        for (quint32 mark = 0; input.size() >= 4;) {
            QDataStream(input) >> mark;
            const qsizetype size = mark & ~LastFragment;
            if (input.size() < 4 + size)
                break;
            const QByteArray reply = Answer(input.mid(4, size));
            input.remove(0, 4 + size);
            // In two fragments, as a server may.
            output += Words({8}) + reply.first(8) + Words({LastFragment | quint32(reply.size() - 8)}) + reply.sliced(8);
        }
        return output;
    }

    QByteArray Answer(const QByteArray& call)
    {
        const auto word = [&call](int position) {
            quint32 value = 0;
            QDataStream(call.mid(4 * position, 4)) >> value;
            return value;
        };
        const auto bytesAt = [&](int position) { return call.mid(4 * position + 4, word(position)); };
        const QByteArray accepted = Words({word(0), 1, 0, 0, 0, 0});
        const quint32 procedure = word(5);
        if (word(3) == 100000 && word(4) == 2 && procedure == 3)
            return accepted + Words({word(10) == 0x0607AF && word(12) == 6 ? quint32(m_core.Port()) : 0});
        if (word(3) != 0x0607AF || word(4) != 1 || call.size() % 4 != 0)
            return Words({word(0), 1, 0, 0, 0, 1});
        if (procedure == 10) {
            const bool known = bytesAt(13) == "inst0";
            m_links += known;
            return accepted + Words({known ? 0u : 3u, 77, 0, LongestWrite});
        }
        if (word(10) != 77)
            return accepted + Words({4, 0, 0});
        if (procedure == 11 && word(14) <= LongestWrite) {
            m_message += bytesAt(14);
            if (word(13) & 8)
                m_reply = m_instrument(std::exchange(m_message, {}));
            return accepted + Words({0, word(14)});
        }
        if (procedure == 12) {
            const QByteArray part = m_reply.left(std::min(word(11), LongestRead));
            m_reply.remove(0, part.size());
            return accepted + Words({part.isEmpty() ? 15u : 0u, m_reply.isEmpty() ? 4u : 0u, quint32(part.size())}) +
                   part + QByteArray(-part.size() & 3, '\0');
        }
        m_links -= procedure == 23;
        return accepted + Words({procedure == 23 ? 0u : 8u});
    }

    Peer::Responder m_instrument;
    QByteArray m_message;
    QByteArray m_reply;
    std::atomic<int> m_links = 0;
    TcpPeer m_mapper;
    TcpPeer m_core;
    platform::MovedPort m_moved{111, m_mapper.Port()};
};
