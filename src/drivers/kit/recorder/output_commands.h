#pragma once

#include "drivers/kit/late_reply_guard.h"
#include "drivers/kit/output_jobs.h"

#include <array>

/// Writes output jobs as text commands that the instrument answers with a line, in steps that never wait. A command
/// that is refused or not answered is sent twice more; then its job fails. An `OutputWriterDriver` keeps one for each
/// device. Measurement thread.
class OutputCommandWriter {
public:
    virtual ~OutputCommandWriter() = default;

    OutputProgress Step(const DriverCall& call, DeviceOutputInfo& job);

protected:
    /// The next command of the job, without its line end, with `job.position` moved behind what it writes. Empty when
    /// the job has no more. See `CurrentDigitalSwitch` and `CurrentAnalogItem`.
    virtual QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) = 0;
    virtual bool IsAcceptance(QByteArrayView line) { return line.startsWith("E0"); }
    /// Seconds.
    virtual double AnswerTimeout(const DriverCall& call) { return call.device.timeout; }
    /// On the bus the recorders answer no command.
    virtual bool IsAnswered(const DriverCall& call) { return call.device.interfaceType != InterfaceType::GPIB; }

private:
    OutputProgress SendNext(const DriverCall& call, DeviceOutputInfo& job);
    void Send(const DriverCall& call);
    OutputProgress AwaitAnswer(const DriverCall& call, DeviceOutputInfo& job);
    OutputProgress RepeatOrGiveUp(const DriverCall& call, DeviceOutputInfo& job);
    OutputProgress End(OutputProgress progress);
    static void ReleasePort(const DriverCall& call, DeviceOutputInfo& job);

    static constexpr int LongestAnswer = 200;

    QByteArray m_command;
    std::array<std::uint8_t, LongestAnswer> m_answer{};
    LateReplyGuard m_lateReplies;
    double m_sendTime = 0;
    int m_sendings = 0;
    bool m_settling = false; ///< After a time-out.
    bool m_refused = false;  ///< A command of this job was.
    bool m_loginTried = false;
};
