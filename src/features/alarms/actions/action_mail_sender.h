#pragma once

#include "common/shared_value.h"
#include "engine/acquisition/alarms/kept_messages.h"
#include "engine/devices/mail/smtp_client.h"
#include "engine/hooks/action_log.h"
#include "engine/hooks/automatic_actions.h"

#include <atomic>
#include <deque>
#include <mutex>

/// The queue of e-mails. They are sent strictly in order, but for recipients whom the server puts off. Each outcome
/// goes to the action log and the status bar.
class ActionMailSender {
public:
    /// Any thread; never waits for the server. While many wait, a mail is added to the text of an earlier one that goes
    /// to the same recipients.
    void Add(AAMEmailInfo mail);
    /// Goes on with the mails of the last run of the program.
    void Open();
    /// Ends the step that is under way and the connection, whatever the server does.
    void GiveUp() { m_giveUp.request_stop(); }
    /// From now on the waiting mails, and those still to be added, are kept for the next run of the program.
    void Close();
    /// Takes the first e-mail one step further. One thread only.
    void HandleEmails(TimeValue now);
    bool HasJobs() { return FirstJob() != nullptr; }

private:
    enum class Step {
        Connect,
        Send,
        Close
    };

    struct Job {
        AAMEmailInfo mail;
        TimeValue time = 0; ///< at which it was added
        SharedValue<Step> step = Step::Connect;
        SharedValue<ActionLogStatus> result = ActionLogStatus::Sent;
        int connectTries = 0;
        TimeValue lastTry = 0;
        int recipientIndex = 0;
        QString refused;       ///< the first recipient that the server has refused
        QStringList putOff;    ///< those that it may take later
        bool givesWay = false; ///< waits for these only
    };

    Job* FirstJob();
    /// E-mails that only wait for recipients whom the server has put off go behind the others.
    void PassOverPutOff(TimeValue now);
    bool JoinWaiting(const AAMEmailInfo& mail);
    /// Writes the waiting mails to the disk. False when they cannot be kept.
    bool Keep();
    static void Log(const AAMEmailInfo& mail, ActionLogStatus result, const QString& refused = {});
    /// These two tell whether the job is finished.
    bool Advance(Job& job, TimeValue now);
    bool Connect(Job& job, TimeValue now);
    static bool IsWaiting(const Job& job, TimeValue now);
    static bool MayConnectAgain(const Job& job);
    /// False when there have been enough attempts.
    static bool ConnectLater(Job& job, TimeValue now);
    void SendToRecipient(Job& job, TimeValue now);
    static void NoteRefusal(Job& job, const QString& recipient);
    /// To all who have yet to get it. False when there have been enough attempts.
    bool SendRestLater(Job& job, TimeValue now);
    bool SendContent(const AAMEmailInfo& mail, const QString& recipient);
    ActionLogStatus UnlessNotConnected(ActionLogStatus status) const;
    void Report(const Job& job, TimeValue now);
    void ReportFailure(bool& isReported, const QString& text, TimeValue now);

    std::mutex m_mutex;
    std::deque<Job> m_jobs; ///< the first is the sending thread's own, and stays in place while others are added
    bool m_closed = false;
    bool m_resumed = false;
    std::atomic<bool> m_changed = false; ///< since the mails were last kept
    std::mutex m_keepMutex;              ///< of the file; taken before the other, which no disk may hold up
    KeptMessages m_kept{ProgramPath::KeptMails};
    std::stop_source m_giveUp;
    SmtpClient m_client;
    bool m_errorReported = false;
    bool m_offReported = false;
};
