#include "common/prompts.h"

#include "common/brief_notes.h"
#include "common/connector.h"
#include "common/files/path_substitutions.h"
#include "common/log/journal.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/strings/characters.h"
#include "common/system/gui_call.h"
#include "common/system/program_state.h"
#include "common/system/thread_rules.h"
#include "common/texts.h"
#include "platform/file_error.h"
#include "platform/stop_signal.h"

#include <atomic>
#include <cerrno>

namespace {

std::atomic<int> briefNotes = 0;

void TraceUnanswered(const QString& text)
{
    WriteTrace(text, "Prompt");
    WriteJournal(text);
}

Prompts& Nobody()
{
    static Prompts nobody;
    return nobody;
}

/// The service has nobody to ask, whatever is connected, and neither a forced stop nor a measurement must wait for an
/// answer.
Prompts& ActivePrompts()
{
    return IsServiceMode() || IsMeasurementThread() || platform::IsStopRequested() ? Nobody() : Connected<Prompts>();
}

/// Who answers a question. One that comes up in work for others would only hold up the program.
Prompts& PromptsFor(const QString& question)
{
    if (!WorkForOthers::IsOn())
        return ActivePrompts();
    CollectMessage(question);
    if (!IsServiceMode())
        WriteLogLine(question);
    return Nobody();
}

bool IsUrl(const QString& text)
{
    return text.contains(u"://") || text.startsWith(u"mailto:", Qt::CaseInsensitive);
}

} // namespace

PromptText::PromptText(const Text& text) : QString(LoadResourceText(text)) {}

RequestResult Prompts::Request(const RequestPrompt& prompt)
{
    TraceUnanswered(prompt.text);
    return REQ_CANCEL;
}

std::optional<int> Prompts::Choose(const ChoicePrompt& prompt)
{
    TraceUnanswered(prompt.caption);
    return std::nullopt;
}

std::optional<QList<int>> Prompts::ChooseRows(const RowsPrompt& prompt)
{
    TraceUnanswered(prompt.caption);
    return std::nullopt;
}

std::optional<QString> Prompts::Input(const InputPrompt& prompt)
{
    TraceUnanswered(prompt.caption);
    return std::nullopt;
}

QStringList Prompts::ChooseFiles(const FilePrompt& prompt)
{
    TraceUnanswered(prompt.title.isEmpty() ? prompt.description : prompt.title);
    return {};
}

std::optional<TimeRangePrompt> Prompts::EditTimeRange(const TimeRangePrompt&)
{
    TraceUnanswered("Time range");
    return std::nullopt;
}

std::unique_ptr<ProgressDisplay> Prompts::OpenBusyWindow(const QString&, Flags<BusyFlag>)
{
    return nullptr;
}

std::unique_ptr<ProgressDisplay> Prompts::OpenMessageWindow(const MessageWindowPrompt&)
{
    return nullptr;
}

bool Prompts::OpenWithDesktop(const QString& pathOrUrl)
{
    TraceUnanswered(pathOrUrl);
    return false;
}

BriefNotes::BriefNotes()
{
    ++briefNotes;
}

BriefNotes::~BriefNotes()
{
    --briefNotes;
}

int BriefNotes::Seconds()
{
    constexpr int ReadingSeconds = 10;
    return briefNotes > 0 ? ReadingSeconds : 0;
}

void ShowMessage(const PromptText& caption, const PromptText& text, PromptIcon icon, Flags<RequestStyle> style)
{
    AddMessageLogText(text);
    if (BriefNotes::Seconds() > 0 && !WorkForOthers::IsOn())
        WriteLogLine(text);
    ShowRequestDialog(
        caption, text, text::Ok, {},
        {.style = style | RequestStyle::NoCancel, .icon = icon, .autoCloseSeconds = BriefNotes::Seconds()});
}

void ShowMessage(const PromptText& text, PromptIcon icon)
{
    ShowMessage(text::ZelkMessage, text, icon);
}

RequestResult AskQuestion(const PromptText& caption, const PromptText& text, PromptIcon icon)
{
    return ShowRequestDialog(caption, text, text::Ok, {}, {.icon = icon}) == REQ_YES ? REQ_CONFIRMED : REQ_CANCEL;
}

RequestResult AskQuestion(const PromptText& text)
{
    return AskQuestion(text::ZelkMessage, text);
}

RequestResult ShowRequestDialog(const PromptText& caption, const PromptText& text, const PromptText& firstButton,
                                const PromptText& secondButton, const RequestOptions& options)
{
    return PromptsFor(text).Request({caption, text, {firstButton, secondButton}, options});
}

RequestResult ShowRequestDialog3(const PromptText& caption, const PromptText& text, const PromptText& firstButton,
                                 const PromptText& secondButton, const PromptText& thirdButton,
                                 const RequestOptions& options)
{
    return PromptsFor(text).Request({caption, text, {firstButton, secondButton, thirdButton}, options});
}

QString FormatErrorText(int code, bool system)
{
    if (system)
        return platform::SystemErrorText(code).remove('.');
    if (code == EBADF)
        return LoadResourceText(text::FileIsReadOnly);
    return code == EACCES ? LoadResourceText(text::AccessDenied) : platform::SystemErrorText(code);
}

void ShowSystemErrorMessage(int code, const QString& extra)
{
    const QString reason = FormatErrorText(code);
    ShowMessage(text::SystemMessage, extra.isEmpty() ? reason : reason + '\n' + extra);
}

void ShowMemoryErrorBox()
{
    ShowMessage("Memory Error", PromptIcon::Error);
}

int RunSelectionWindow(const QStringList& entries, const PromptText& caption, int preselected, int extraWidth)
{
    return PromptsFor(caption).Choose({caption, entries, preselected, extraWidth}).value_or(-1);
}

std::optional<QList<int>> SelectRows(const RowsPrompt& prompt)
{
    return PromptsFor(prompt.caption).ChooseRows(prompt);
}

std::optional<QString> ShowInputWindow(const InputPrompt& prompt)
{
    std::optional<QString> entered = PromptsFor(prompt.caption).Input(prompt);
    if (entered)
        RemoveControlChars(*entered);
    return entered;
}

QStringList ChooseFiles(const FilePrompt& prompt)
{
    return PromptsFor(prompt.title).ChooseFiles(prompt);
}

QString ChooseFile(const FilePrompt& prompt)
{
    return ChooseFiles(prompt).value(0);
}

std::optional<TimeRangePrompt> EditTimeRange(const TimeRangePrompt& prompt)
{
    return PromptsFor({}).EditTimeRange(prompt);
}

bool OpenWithShell(const QString& pathOrUrl)
{
    return !pathOrUrl.isEmpty() &&
           ActivePrompts().OpenWithDesktop(IsUrl(pathOrUrl) ? pathOrUrl : ToNativePath(pathOrUrl));
}

void BeepDefault()
{
    ActivePrompts().Beep();
}

bool IsControlKeyDown()
{
    return ActivePrompts().HeldModifiers().testFlag(Qt::ControlModifier);
}

bool IsAltKeyDown()
{
    return ActivePrompts().HeldModifiers().testFlag(Qt::AltModifier);
}

bool IsShiftKeyDown()
{
    return ActivePrompts().HeldModifiers().testFlag(Qt::ShiftModifier);
}
