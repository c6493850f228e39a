#pragma once

#include "engine/devices/table/device_interface_data.h"

#include <QDeadlineTimer>

/// Whether a reply tells which device on the line it comes from.
enum class ReplySender {
    Named,
    Unknown
};

/// Keeps a reply that comes after its time-out from passing for the answer to a later request, on a link whose replies
/// carry no number. The line must fall quiet before the next request; and if the missing reply has not come by then,
/// the next reply counts only when no second one follows it. Should that be late as well, each reply from then on is
/// the one to the question before, which shows behind the last of the scan. After a long silence all its requests may
/// be answered, one after another; that matters where the answer to one could pass for that to another, while an
/// instrument that is asked a single thing, or talks by itself, gives readings of now. Where devices share a line and a
/// reply could be that of any of them, the line owes it, and whoever asks next there takes care. It never waits: the
/// caller discards its input at each step and says how much there was. What a measurement has asked in vain may still
/// be answered during the next one on the same port, which knows of it. Measurement thread.
class LateReplyGuard {
public:
    explicit LateReplyGuard(ReplySender sender = ReplySender::Named) : m_sender(sender) {}

    enum class Verdict {
        Waiting,
        Alone,
        Doubled ///< Drop the attempt, and go on with `HasSettled`.
    };

    /// To be added to the time-out. The line must be quiet for so long before the next request, and a reply that comes
    /// meanwhile is still the answer.
    static double ExtraTime(const DeviceSettings& device);
    /// Whether the reply may still be the answer, so many seconds behind the time-out. A line that stands still for
    /// seconds would give it to the next device that asks there. So its device waits longer, unless that was in vain.
    bool IsStillAwaited(int deviceIndex, double overtime) const;
    /// Before the first request of a scan, and of each retry. It recalls what others have asked in vain on the line;
    /// the first time also what the last measurement has, where that matters: if several different requests may go to
    /// the instrument, or over its port.
    void BeginScan(int deviceIndex, bool mayAskSeveral = true);
    /// However the scan or an attempt ends, before others may use the port. Without it, the measurement was stopped
    /// during a request.
    void EndScan();
    /// Both are followed by `HasSettled` until that is true.
    void NoteTimeOut(int deviceIndex, bool replyHasBegun);
    void NoteBadReply();
    bool HasSettled(int discardedBytes);

    /// Then the next reply is followed by `CheckReply` until that has a verdict.
    bool IsReplyOwed() const { return m_owed > 0; }
    /// Then the last reply of a scan is followed by `CheckReply`, too.
    bool MayBeBehind() const { return m_mayBeBehind; }
    /// A reply could pass for the answer to another question.
    bool CanMixUp() const { return m_canMixUp; }
    /// Before the check: how long the reply has taken, and whether the device is asked several questions. Where it
    /// could pass for the answer to another one, the network may be slow throughout unless it came at once, and the
    /// check lasts until the true answer would be there.
    void NoteReply(double seconds, bool isAskedSeveral);
    Verdict CheckReply(int discardedBytes);
    /// Before a retry, once `HasSettled`: ends a direct connection that the device shares with none, if it still owes a
    /// reply. What a slow network holds back cannot follow to the next one, which the caller makes. But a converter,
    /// which may lie inside the instrument, passes on what it gets late, so the reply is still owed.
    bool EndConnection(int deviceIndex);
    // An instrument that takes one connection at a time may need a while to free the last one. When what follows
    // `EndConnection` is of no use, that gives false for an hour.
    /// A reply has come, so long after its request, or after the time that the instrument takes for its scan.
    void NoteAnswer(double seconds);
    /// The retries are used up.
    void NoteFailedScan();
    /// The instrument does not take the new connection.
    void NoteRefusal();
    /// To a new connection the network owes nothing, either.
    void ForgetDelayIfDisconnected(int deviceIndex);

private:
    /// What is left behind for those who ask next.
    struct Line {
        const LateReplyGuard* user = nullptr; ///< The last one.
        int unanswered = 0;
        bool mayBeBehind = false;
        double longestTime = 0;
        double time = 0;          ///< When it was noted.
        double lateReplyTime = 0; ///< When one came that was not waited for any more; 0 for never.
    };

    Line& LineOf(int deviceIndex) const;
    void TakeOver(const Line& line, int deviceIndex);
    void FollowOthers(const Line& line, int deviceIndex);
    void LeaveToOthers(int unanswered);
    void NoteLateBytes(int count);
    void SetLateness(const DeviceInterfaceData& device);
    void BeginQuietPeriod(double seconds);
    void BeginCheck(double seconds);
    void BeginDraining();
    bool IsAfterLongSilence() const;
    double LongestAnswer() const;

    const ReplySender m_sender;
    Line* m_line = nullptr;       ///< Null before the first scan.
    double m_lostReplyTime = 0;   ///< When one was waited for in vain; 0 for never.
    int m_owed = 0;               ///< How many replies may still come.
    int m_unanswered = 0;         ///< Requests whose replies may still come.
    bool m_canMixUp = false;      ///< Several different requests go to the instrument, or over its port.
    double m_timeout = 0;         ///< The device's, in seconds.
    double m_pause = 0;           ///< The line is quiet when nothing has come for so long, in seconds.
    bool m_mayBeBehind = false;   ///< No second reply has followed one that may have been late.
    double m_networkLateness = 0; ///< How far apart two late replies come from a slow network, in seconds.
    double m_lateness = 0;        ///< How long a late reply is waited for, in seconds.
    double m_longestTime = 0;     ///< What the slower of the last replies have taken, in seconds.
    double m_meanTime = 0;        ///< What the last replies have taken.
    double m_quietUntil = 0;
    QDeadlineTimer m_giveUp;
    std::optional<double> m_checkEnd;

    bool m_isConnectionNew = false; ///< Made after `EndConnection`, and no reply has come yet.
    int m_uselessConnections = 0;   ///< One after another.
    double m_keepsConnectionUntil = 0;
};
