#pragma once

#include "common/system/work_rest.h"
#include "features/alarms/actions/action_mail_sender.h"
#include "features/alarms/actions/device_command_queue.h"
#include "features/alarms/actions/image_export_queue.h"
#include "features/alarms/actions/timed_outputs.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <thread>

/// The automatic action manager: three threads that send e-mails, export images, run the device commands of remote
/// clients, pulse outputs and resume suspended devices. While there is something to do, each makes a cycle every half a
/// second. Any thread may add; the main thread starts and stops.
class AAM final : public AutomaticActions {
public:
    /// Sending needs no preparation.
    bool IsEmailReady() override { return true; }
    void AddEmail(const AAMEmailInfo& mail) override;
    void AddOutput(const AAMOutputInfo& output, bool unlessQueued) override;
    void AddCommand(const AAMCommandInfo& command) override;
    void AddImageExport(int device, const AAMImageExportInfo& image) override;

    void Start() override;
    /// Waits for the cycles under way, for 30 seconds at most, and in a service for 7. What is still queued is not
    /// carried out.
    void Stop() override;

    // One cycle of each thread.
    void RunActionCycle();
    void RunOutputCycle();
    void ResumeSuspendedDevices(const std::stop_token& stop = {});
    /// Asks the instruments again that have not told their channels since they were set up anew.
    void QueryUnknownChannels(const std::stop_token& stop = {});
    /// At the devices that the end of their measurement has not reached.
    void RenewOutputs(const std::stop_token& stop = {});

private:
    struct Worker {
        const char* name;
        const char* traceName;
        bool belowNormal;
        std::function<void(const std::stop_token&)> cycle;
        std::function<bool()> hasWork;
        WorkRest& rest;
    };

    void StartThread(const Worker& worker);
    void RunLoggingFirstFailure(const char* operation, const std::function<void()>& handler);

    ActionMailSender m_mails;
    ImageExportQueue m_images;
    TimedOutputs m_outputs;
    DeviceCommandQueue m_commands;
    TimeValue m_lastResumeTime = 0;
    double m_lastChannelQuery = 0;
    double m_lastOutputRetry = 0;
    double m_lastFullRetry = 0; ///< Also of the outputs of devices that have long been away.
    std::atomic<bool> m_failureLogged = false;
    WorkRest m_actionRest;
    WorkRest m_outputRest;
    WorkRest m_resumeRest;

    std::mutex m_threadMutex;
    std::condition_variable m_threadEnded;
    int m_runningThreads = 0;
    std::vector<std::jthread> m_threads;
};
