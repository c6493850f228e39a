#pragma once

#include "engine/devices/mail/smtp_client.h"
#include "engine/hooks/action_log.h"
#include "engine/hooks/automatic_actions.h"

#include <deque>
#include <mutex>

/// The queue of e-mails. They are sent strictly in order, and each outcome goes to the action log and the status bar.
class ActionMailSender {
public:
    /// Any thread; never waits for the server.
    void Add(AAMEmailInfo mail);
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
        Step step = Step::Connect;
        ActionLogStatus result = ActionLogStatus::Sent;
        int connectTries = 0;
        TimeValue lastTry = 0;
        int recipientIndex = 0;
    };

    Job* FirstJob();
    /// These two tell whether the job is finished.
    bool Advance(Job& job, TimeValue now);
    bool Connect(Job& job, TimeValue now);
    void SendToRecipient(Job& job);
    bool SendContent(const AAMEmailInfo& mail, const QString& recipient);
    ActionLogStatus UnlessLoginRefused(ActionLogStatus status) const;
    void Report(const Job& job, TimeValue now);

    std::mutex m_mutex;
    std::deque<Job> m_jobs; ///< the first is the sending thread's own, and stays in place while others are added
    SmtpClient m_client;
    bool m_errorReported = false;
};
