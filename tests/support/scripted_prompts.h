#pragma once

#include "common/connector.h"
#include "common/prompts.h"

#include <deque>
#include <mutex>

/// Stands in for the user while it lives: records what is shown and gives the answers put in beforehand, in order.
/// When they are used up it cancels. Read the records only while no other thread prompts.
class ScriptedPrompts : public Prompts {
public:
    /// For questions and requests; notes use none. REQ_CONFIRMED presses the first button, as REQ_YES does.
    std::deque<RequestResult> answers;
    std::deque<int> choices;
    std::deque<QList<int>> rowChoices;
    std::deque<QString> inputs;
    std::deque<QStringList> files;
    std::deque<TimeRangePrompt> timeRanges;
    /// Busy windows report Cancel from this progress on.
    std::optional<int> cancelAtPercent;
    bool pausePressed = false;
    Qt::KeyboardModifiers modifiers;

    /// The texts of all notes, questions and requests.
    QStringList shown;
    QList<RequestPrompt> requests;
    QList<ChoicePrompt> choicePrompts;
    QList<RowsPrompt> rowsPrompts;
    QList<InputPrompt> inputPrompts;
    QList<FilePrompt> filePrompts;
    /// The captions of busy and message windows.
    QStringList progressCaptions;
    QStringList opened;
    int beeps = 0;
    /// How often the windows were painted while the program waited.
    int paintCount = 0;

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
    Qt::KeyboardModifiers HeldModifiers() override { return modifiers; }
    void PaintWindows(bool) override { ++paintCount; }
    PumpResult PumpEvents() override { return {.handledMessage = false, .pausePressed = pausePressed}; }

private:
    std::mutex m_mutex;
    Connection<Prompts> m_connection{*this};
};
