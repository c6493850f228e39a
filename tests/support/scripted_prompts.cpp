#include "support/scripted_prompts.h"

namespace {

template <class Answer>
std::optional<Answer> TakeNext(std::deque<Answer>& queue)
{
    if (queue.empty())
        return std::nullopt;
    Answer answer = std::move(queue.front());
    queue.pop_front();
    return answer;
}

class ScriptedProgress : public ProgressDisplay {
public:
    explicit ScriptedProgress(std::optional<int> cancelAtPercent) : m_cancelAtPercent(cancelAtPercent) {}

    void SetPercent(int percent) override { m_percent = percent; }
    bool IsCancelled() override { return m_cancelAtPercent && m_percent >= *m_cancelAtPercent; }

private:
    std::optional<int> m_cancelAtPercent;
    int m_percent = 0;
};

bool IsNote(const RequestPrompt& prompt)
{
    return prompt.options.style.Has(RequestStyle::NoCancel) && prompt.buttons.mid(1).join("").isEmpty();
}

} // namespace

RequestResult ScriptedPrompts::Request(const RequestPrompt& prompt)
{
    const std::scoped_lock lock(m_mutex);
    shown.append(prompt.text);
    requests.append(prompt);
    if (IsNote(prompt))
        return REQ_YES;
    const RequestResult answer = TakeNext(answers).value_or(REQ_CANCEL);
    return answer == REQ_CONFIRMED ? REQ_YES : answer;
}

std::optional<int> ScriptedPrompts::Choose(const ChoicePrompt& prompt)
{
    const std::scoped_lock lock(m_mutex);
    choicePrompts.append(prompt);
    return TakeNext(choices);
}

std::optional<QList<int>> ScriptedPrompts::ChooseRows(const RowsPrompt& prompt)
{
    const std::scoped_lock lock(m_mutex);
    rowsPrompts.append(prompt);
    return TakeNext(rowChoices);
}

std::optional<QString> ScriptedPrompts::Input(const InputPrompt& prompt)
{
    const std::scoped_lock lock(m_mutex);
    inputPrompts.append(prompt);
    return TakeNext(inputs);
}

QStringList ScriptedPrompts::ChooseFiles(const FilePrompt& prompt)
{
    const std::scoped_lock lock(m_mutex);
    filePrompts.append(prompt);
    return TakeNext(files).value_or(QStringList());
}

std::optional<TimeRangePrompt> ScriptedPrompts::EditTimeRange(const TimeRangePrompt&)
{
    const std::scoped_lock lock(m_mutex);
    return TakeNext(timeRanges);
}

std::unique_ptr<ProgressDisplay> ScriptedPrompts::OpenBusyWindow(const QString& caption, Flags<BusyFlag> flags)
{
    const std::scoped_lock lock(m_mutex);
    progressCaptions.append(caption);
    return std::make_unique<ScriptedProgress>(flags.Has(BusyFlag::NoCancel) ? std::nullopt : cancelAtPercent);
}

std::unique_ptr<ProgressDisplay> ScriptedPrompts::OpenMessageWindow(const MessageWindowPrompt& prompt)
{
    return OpenBusyWindow(prompt.caption, BusyFlag::NoCancel);
}

bool ScriptedPrompts::OpenWithDesktop(const QString& pathOrUrl)
{
    const std::scoped_lock lock(m_mutex);
    opened.append(pathOrUrl);
    return true;
}

void ScriptedPrompts::Beep()
{
    const std::scoped_lock lock(m_mutex);
    ++beeps;
}
