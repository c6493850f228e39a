#pragma once

#include "engine/devices/modem/modem_call.h"

#include <QObject>

/// An entry of the phone book, with its call.
struct ConnectInfo {
    QString destination;
    QString lineName;
    QString phoneNumber;
    std::unique_ptr<ModemCall> call = {}; ///< holds the line, from dialling to hanging up
    int callId = 0;                       ///< never used again; 0 without a call
    bool connected = false;
};

/// The phone book of dial-up destinations, the modems, and the calls. Entries are named by position. GUI thread.
class RemoteControl {
public:
    ~RemoteControl();

    /// Lists the modems, unless that is done. False, with a message, when none is configured.
    bool InitLines();
    /// They are listed anew the next time, unless a call is connected.
    void ShutDownLines();
    const std::vector<TAPILineInfo>& Lines() const;
    /// The modem's device id; nothing, with a message, when there is none of that name.
    std::optional<int> FindLineByName(const QString& name) const;

    /// Reads "connect.cfg", unless the book is in memory.
    void LoadPhoneBook();
    bool SavePhoneBook() const;
    /// Changes that were not saved are dropped at the next load.
    void ForgetPhoneBook() { m_loaded = false; }

    /// False when the modem is missing or the call cannot be placed. The progress goes to `onSetUp`.
    bool StartCall(int entry);
    void DropCall(int entry);
    bool AnyConnectionActive() const;
    void RemoteLineCallback(int callId, CallState state);

    std::vector<ConnectInfo> phoneBook;
    /// Gets the states of a call that is not connected yet, the last being `Connected`. May be empty.
    std::function<void(CallState)> onSetUp;
    /// The far end has hung up, and the call is dropped. May be empty.
    std::function<void()> onHungUp;

private:
    std::optional<std::vector<TAPILineInfo>> m_lines;
    bool m_loaded = false;
    int m_lastCallId = 0;
    QObject m_guiThread; ///< the calls' threads report through its queue
};
