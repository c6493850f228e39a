#pragma once

#include "common/prompts.h"

#include <QObject>

#include <condition_variable>
#include <mutex>

/// The windows behind Prompts. Create it on the user-interface thread and connect it with Connection<Prompts>; it must
/// outlive the threads that use it. A question from another thread waits until the user-interface thread has the
/// answer, so that thread must not hold a lock that the user-interface thread needs.
class WindowPrompts : public Prompts {
public:
    /// Shut-down, before the worker threads are joined: their questions, waiting or later, count as cancelled.
    void StopAnsweringWorkers();

    RequestResult Request(const RequestPrompt& prompt) override;
    std::optional<int> Choose(const ChoicePrompt& prompt) override;
    std::optional<QList<int>> ChooseRows(const RowsPrompt& prompt) override;
    std::optional<QString> Input(const InputPrompt& prompt) override;
    QStringList ChooseFiles(const FilePrompt& prompt) override;
    std::optional<TimeRangePrompt> EditTimeRange(const TimeRangePrompt& prompt) override;

    std::unique_ptr<ProgressDisplay> OpenBusyWindow(const QString& caption, Flags<BusyFlag> flags) override;
    std::unique_ptr<ProgressDisplay> OpenMessageWindow(const MessageWindowPrompt& prompt) override;

    bool OpenWithDesktop(const QString& pathOrUrl) override;
    void Beep() override;
    Qt::KeyboardModifiers HeldModifiers() override;

    PumpResult PumpEvents() override;
    void PaintWindows(bool mayCancel) override;
    void RunIdleWork() override;
    void SetWaitCursor(bool on) override;

private:
    /// Runs `ask` on the user-interface thread and waits for it. `ask` owns all it uses, as the wait may be given up.
    template <class Answer, class Ask>
    Answer OnUiThread(Answer cancelled, Ask ask);

    QObject m_uiThread;
    std::mutex m_mutex;
    std::condition_variable m_answered;
    bool m_stopped = false;
};
