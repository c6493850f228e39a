#pragma once

#include "features/alarms/actions/action_mail_sender.h"
#include "features/alarms/actions/device_command_queue.h"
#include "features/alarms/actions/image_export_queue.h"
#include "features/alarms/actions/timed_outputs.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <thread>

/// The automatic action manager: three threads that send e-mails, export images, run the device commands of remote
/// clients, pulse outputs and resume suspended devices, each in cycles of half a second. Any thread may add; the main
/// thread starts and stops.
class AAM final : public AutomaticActions {
public:
    /// Sending needs no preparation.
    bool IsEmailReady() override { return true; }
    void AddEmail(const AAMEmailInfo& mail) override { m_mails.Add(mail); }
    void AddOutput(const AAMOutputInfo& output, bool unlessQueued) override { m_outputs.Add(output, unlessQueued); }
    void AddCommand(const AAMCommandInfo& command) override { m_commands.Add(command); }
    void AddImageExport(int device, const AAMImageExportInfo& image) override { m_images.Add(device, image); }

    void Start() override;
    /// Waits for the cycles under way, for 30 seconds at most. What is still queued is not carried out.
    void Stop() override;

    // One cycle of each thread.
    void RunActionCycle();
    void RunOutputCycle();
    void ResumeSuspendedDevices(const std::stop_token& stop = {});

private:
    using Cycle = std::function<void(const std::stop_token&)>;

    void StartThread(const char* name, const char* traceName, bool belowNormal, Cycle cycle);
    void RunLoggingFirstFailure(const char* operation, const std::function<void()>& handler);

    ActionMailSender m_mails;
    ImageExportQueue m_images;
    TimedOutputs m_outputs;
    DeviceCommandQueue m_commands;
    TimeValue m_lastResumeTime = 0;
    std::atomic<bool> m_failureLogged = false;

    std::mutex m_threadMutex;
    std::condition_variable m_threadEnded;
    int m_runningThreads = 0;
    std::vector<std::jthread> m_threads;
};
