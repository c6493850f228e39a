#pragma once

#include "drivers/kit/output_jobs.h"
#include "drivers/universal/ad_poll.h"

/// Sends the output commands of one device and waits for their answers, in steps that never block.
/// Measurement thread.
class ADOutputWriter {
public:
    ADOutputWriter(ADLink& link, ADPoll& poll);

    /// Items leave the job when they are done with.
    OutputProgress ADWriteOutputs(const ADDeviceSettings& settings, DeviceOutputInfo& job);

private:
    OutputProgress SendNext(const ADDeviceSettings& settings, DeviceOutputInfo& job);
    void BuildTransmission(const ADDeviceSettings& settings, const DeviceOutputInfo& job);
    void SendAndListen();
    OutputProgress AwaitAnswer(const ADDeviceSettings& settings, DeviceOutputInfo& job);
    OutputProgress EndTransmission(DeviceOutputInfo& job);
    OutputProgress Fail(const ADDeviceSettings& settings);

    ADLink& m_link;
    ADPoll& m_poll;
    DeviceInterfaceData& m_device;
    QByteArray m_transmission;
    std::size_t m_itemCount = 0; ///< The job's first items, which the transmission carries.
    int m_timesSent = 0;         ///< 0 while no answer is due.
    double m_sendTime = 0;
};
