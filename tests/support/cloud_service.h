#pragma once

#include "support/child_process.h"
#include "support/peers.h"

/// Plays a cloud data service on a free loopback port, with Python's HTTP server and form decoder. It checks the whole
/// login, and answers all else with an error.
class CloudService {
public:
    enum class Mood {
        Working,
        Down,
        RefusingData
    };

    explicit CloudService(const TestCertificate& certificate = {});

    QString Url() const { return m_url; }
    void Set(Mood mood) const;
    /// Those that it has accepted, in order.
    QStringList Messages() const;

private:
    ChildProcess m_process;
    QString m_url;
};
