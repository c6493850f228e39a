#pragma once

#include "drivers/gl_logger/gl_usb.h"
#include "drivers/kit/stepped_poll.h"

/// How a channel's raw value is to be read, as its `DeviceChannelInfo::kind`.
enum class GLValueKind : int {
    Short = 0,
    ScaledShort = 1, ///< The program applies the logger's own scaling.
    Long = 2,
    Unknown = 3, ///< As long as a short one. The logger has not told how to read it.
};

/// Fetches the present values as one binary block.
class GLPoll : public SteppedPoll {
public:
    explicit GLPoll(const DriverCall& call);

private:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

    // Over USB.
    void Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply) override;
    QByteArrayView Collected(const DriverCall& call) override;
    int DiscardInput(const DriverCall& call) override;
    bool IsLinkUp(const DriverCall& call) override;

    const int m_longestReply;
    const bool m_isUsb;
    GLUsbBlockRead m_usbRead;
    bool m_blockStarted = false;
    /// Of the last block: the bytes that the channel table tells, and those that came.
    std::pair<int, int> m_lengths;
};
