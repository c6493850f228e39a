#pragma once

#include <QString>
#include <QTimer>

#include <functional>

/// Switches off what this instance has left on at its devices, and returns what may still be on, as a message. The
/// measurement thread writes it, and must still run. GUI thread, or another one once that has ended.
QString SwitchOutputsOff();

/// The orderly end of the program. The first close request lets windows and projects wind down; the quit timer then
/// repeats it until nothing is left to wait for, and the second phase stops the threads and writes what is pending.
/// GUI thread only.
class Shutdown {
public:
    /// `stopEngine` ends the worker threads; `finished` is called last and leaves the event loop.
    Shutdown(std::function<void()> stopEngine, std::function<void()> finished);

    /// The close box and "Quit". The main window never closes by itself: it ignores its close event and calls this.
    void OnClose();
    /// Quits so that the next start brings the running projects and the windows back.
    void OnSmartQuit();
    /// From now on a close asks no question. It can still be refused.
    void SetQuietExit() { m_quiet = true; }
    /// SIGTERM: stops every project and ends without a question.
    void OnStopRequest();

    /// From the first phase on.
    bool IsClosingProjects() const { return m_closingProjects; }
    bool IsFinished() const { return m_finished; }
    bool IsSmartQuit() const { return m_smartQuit; }
    /// The tick calls it when the last project has closed.
    void StartSmartQuitTimer();

private:
    /// The next start is to resume the projects that were running.
    bool KeepsResumeList() const { return m_smartQuit || m_interrupted; }
    bool IsRefused() const;
    void StopMeasurements();
    void BeginClosing();
    bool HasWorkLeft() const;
    bool CloseRemainingProjects();
    void Finish();

    std::function<void()> m_stopEngine;
    std::function<void()> m_onFinished;
    QTimer m_quitTimer;
    double m_requestTime = 0;
    int m_passesWithoutOrder = 0;
    std::ptrdiff_t m_awaitedOrders = 0; ///< for batches, before a stop request is followed
    bool m_resumeLater = false;         ///< the projects that are stopped stay in the autostart list
    bool m_interrupted = false;         ///< a signal has ended the measurements of a desktop instance
    bool m_begun = false;
    bool m_closingProjects = false;
    bool m_quiet = false;
    bool m_forced = false;
    bool m_smartQuit = false;
    bool m_busy = false;
    bool m_finished = false;
};
