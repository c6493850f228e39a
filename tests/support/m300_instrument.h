#pragma once

#include "support/vxi11_server.h"

#include <QStringList>

#include <map>

/// An M300 with its modules. It measures only what it was set up for, and refuses whatever it does not know.
class M300Instrument {
public:
    /// By slot. 0: empty.
    std::map<int, int> modules = {{1, 3065}, {2, 3120}};
    /// What a channel measures; others measure their number.
    std::map<int, double> values;
    int counter = 0;

    struct State {
        QStringList refused;
        int resets = 0;
        bool isLocked = false;
        QByteArrayList log; ///< Since the last look.
    };
    /// What the commands have led to so far.
    State TakeState();

private:
    QByteArray Answer(const QByteArray& message);
    std::optional<QByteArray> Execute(const QString& command);
    bool SetUp(QString command);
    bool SelectScan(const QString& list);
    QByteArray Fetch() const;
    bool IsInput(int channel) const;

    std::mutex m_mutex;
    State m_state;
    std::map<int, QString> m_functions;
    std::map<int, QString> m_units; ///< Of temperatures.
    std::vector<int> m_scan;
    std::map<QString, bool> m_format;
    bool m_isArmed = false;
    bool m_isTriggered = false;

public:
    /// Last, since it calls the others.
    Vxi11Server server{[this](const QByteArray& message) { return Answer(message); }};
};
