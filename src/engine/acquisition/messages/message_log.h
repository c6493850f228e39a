#pragma once

#include "engine/acquisition/messages/da_message.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <vector>

/// The window that lists the messages, reached by `Connected<MessageLogWindow>()`. GUI thread.
class MessageLogWindow {
public:
    virtual ~MessageLogWindow() = default;

    /// Refreshes the list; false when the window is not open.
    virtual bool Refresh() { return false; }
    /// Opens the window or brings it up, and the main window with it. False where there are no windows.
    virtual bool Show() { return false; }
};

/// The program's log of device and system events, kept in memory and in "#devmsg.bin". Any thread, unless noted.
class MessageLog {
public:
    /// At start-up, before the first message is added. While the program resumes by itself, a modified file is logged
    /// but opens no message box.
    void LoadMessages(bool resuming);
    /// When this program goes on in place of the service that has written the file.
    void ReloadMessages();
    /// A message that came from a remote server is not passed on to this program's clients.
    void AddMessage(DAMessage message, bool fromRemote = false);
    /// Oldest first.
    std::vector<DAMessage> Messages() const;
    /// Empties the log and its file.
    void DeleteAll();

    bool HasNewMessages() const { return m_newCount > 0; }
    /// Shows the messages added since the last call and runs their groups' actions. Returns whether it beeped. GUI
    /// thread.
    bool HandleNewMessage();

private:
    std::vector<DAMessage> TakeNewMessages();

    mutable std::mutex m_mutex;
    std::deque<DAMessage> m_messages;
    std::atomic<std::size_t> m_newCount = 0;
    bool m_failureLogged = false;
};

MessageLog& TheMessageLog();

/// Sets the digital output, if one is configured, that shows whether any polled device is in trouble.
void UpdateMessageOutput();
/// After a change of that setting: the output that it named before is switched off.
void ReplaceMessageOutput(const QString& before);
