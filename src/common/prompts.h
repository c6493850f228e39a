#pragma once

#include "common/flags.h"
#include "common/text.h"

#include <QList>
#include <QString>
#include <QStringList>

#include <memory>
#include <optional>

// How code of any layer tells and asks the user. Call the free functions at the end of this file (progress and the
// wait cursor: common/busy.h); they go through the Prompts interface, whose windows the application connects.
// Any thread. The service, and a program without windows, get the answer that changes no data.

enum class RequestResult {
    REQ_NO = 10,          ///< the last of two or three buttons
    REQ_YES = 11,         ///< the first button, or the end of the count-down
    REQ_CANCEL = 12,      ///< Cancel, Escape, the close box, or nobody to ask
    REQ_ALTERNATIVE = 13, ///< the middle of three buttons
    REQ_CONFIRMED = 16,   ///< AskQuestion only
};
using enum RequestResult;

/// A numbered text or a ready one, so that one function takes either.
class PromptText : public QString {
public:
    PromptText() = default;
    PromptText(const Text& text);
    PromptText(const QString& text) : QString(text) {}
    PromptText(const char* text) : QString(text) {}
};

/// The values are the numbers of the pictures.
enum class PromptIcon {
    None = -1,
    Error = 4352,
    Information = 4353,
    Warning = 4354,
    Question = 4355
};

enum class RequestStyle : unsigned {
    NoCancel = 0x1,
    LeftAligned = 0x2,
};

struct RequestOptions {
    Flags<RequestStyle> style = {};
    PromptIcon icon = PromptIcon::Question;
    int autoCloseSeconds = 0; ///< 0: no count-down
};

struct RequestPrompt {
    QString caption = {};
    QString text = {};
    QStringList buttons = {}; ///< two or three, beside Cancel; an empty text hides its button
    RequestOptions options = {};
};

struct ChoicePrompt {
    QString caption = {}; ///< empty: the window's own
    QStringList entries = {};
    int preselected = -1;
    int extraWidth = 0;
};

/// Any number of rows of a table.
struct RowsPrompt {
    PromptText caption = {};
    QStringList columns = {};
    QList<QStringList> rows = {};
    QList<int> preselected = {};
    bool checkBoxes = false; ///< rows are ticked instead of selected
};

enum class InputFlag : unsigned {
    XSI_PASSWORD = 0x01,
    XSI_NOCANCEL = 0x02,
    XSI_NARROW = 0x04,
    XSI_BROWSE = 0x08,
    XSI_REQUIRED = 0x10,
    XSI_NUMBER = 0x20,
};
using enum InputFlag;

struct InputPrompt {
    PromptText caption = {}; ///< empty: the window's own
    int maxLength = 0;       ///< 0: no limit
    Flags<InputFlag> flags = {};
    QString preset = {};
    QStringList choices = {}; ///< when given, the input is an editable list
    QString hint = {};
};

struct FileFilter {
    QString description;
    QString pattern;
};

struct FilePrompt {
    enum class Kind {
        Open,
        OpenSeveral,
        Save,
        Folder
    };

    Kind kind = Kind::Open;
    PromptText title = {};
    QString startFolder = {};    ///< may hold macros; empty: the dialogs' default folder
    PromptText description = {}; ///< "Projects (*.pro)"
    QString pattern = {};        ///< "*.pro"; several are separated by ';'
    QString defaultExtension = {};
    QString initialName = {};
    PromptText okLabel = {};
    QList<FileFilter> furtherFilters = {};
};

enum class TimeDialogType {
    WholeSeconds = 0, ///< So is any number without a name here.
    Milliseconds = 2,
    /// Two plain numbers of seconds; the start shows 0 and the order is not checked.
    PlainSeconds = 3,
};

enum class TimeDialogFlag : unsigned {
    SinglePoint = 0x1,  ///< Only the start is edited.
    RaiseEnd = 0x2,     ///< An end before the start becomes the start.
    DateOnly = 0x4,     ///< No time of day; the start's is 00:00:00.
    ExclusiveEnd = 0x8, ///< The quick ranges end at the first second after the range.
};

struct TimeDialogOptions {
    TimeDialogType type = TimeDialogType::WholeSeconds;
    /// The values are durations (TimeBase::ZeroBased) instead of dates.
    bool relative = false;
    Flags<TimeDialogFlag> flags = {};
};

struct TimeRangePrompt {
    double from = 0; ///< clock values
    double to = 0;
    TimeDialogOptions options = {};
};

enum class BusyFlag : unsigned {
    NoCancel = 0x1,
    NoProgressBar = 0x2,
    Modal = 0x4, ///< no other window takes input
};

struct MessageWindowPrompt {
    QString caption = {};
    QString text = {};
    int animation = 0; ///< 1 to 4; 0: none
    int picture = 0;   ///< shown when there is no animation; 0: none
};

/// The window side of a busy or message window, which closes with the object. Used by the thread that opened it.
class ProgressDisplay {
public:
    virtual ~ProgressDisplay() = default;

    virtual void SetPercent(int) {}
    virtual void SetText(const QString&) {}
    virtual bool IsCancelled() { return false; }
};

struct PumpResult {
    bool handledMessage = false;
    bool pausePressed = false; ///< the Pause key, which stops some long operations
};

/// The windows behind the functions below. An implementation is called from any thread; it takes each question to
/// the user-interface thread and waits for the answer. The default bodies trace and cancel.
class Prompts {
public:
    virtual ~Prompts() = default;

    /// REQ_YES for the first button, REQ_NO for the last, REQ_ALTERNATIVE for the middle one of three.
    virtual RequestResult Request(const RequestPrompt& prompt);
    virtual std::optional<int> Choose(const ChoicePrompt& prompt);
    virtual std::optional<QList<int>> ChooseRows(const RowsPrompt& prompt);
    virtual std::optional<QString> Input(const InputPrompt& prompt);
    /// Empty when cancelled.
    virtual QStringList ChooseFiles(const FilePrompt& prompt);
    virtual std::optional<TimeRangePrompt> EditTimeRange(const TimeRangePrompt& prompt);

    /// Null when no window is shown.
    virtual std::unique_ptr<ProgressDisplay> OpenBusyWindow(const QString& caption, Flags<BusyFlag> flags);
    virtual std::unique_ptr<ProgressDisplay> OpenMessageWindow(const MessageWindowPrompt& prompt);

    /// Hands a native path or a URL to the program that the desktop has for it.
    virtual bool OpenWithDesktop(const QString& pathOrUrl);
    virtual void Beep() {}
    virtual Qt::KeyboardModifiers HeldModifiers() { return Qt::NoModifier; }

    // These are called on the user-interface thread only.

    /// Handles the pending events without waiting.
    virtual PumpResult PumpEvents() { return {}; }
    /// Handles only what keeps the windows painted. Input waits, unless a modal progress window can be cancelled.
    virtual void PaintWindows(bool /*mayCancel*/) {}
    /// What the event loop does when it has nothing else to do, such as updating the state of commands.
    virtual void RunIdleWork() {}
    /// Calls nest.
    virtual void SetWaitCursor(bool) {}
};

/// A note with an OK button. It also goes to the message log.
void ShowMessage(const PromptText& caption, const PromptText& text, PromptIcon icon = PromptIcon::Warning,
                 Flags<RequestStyle> style = {});
/// With the caption "ZELK Message".
void ShowMessage(const PromptText& text, PromptIcon icon = PromptIcon::Warning);

/// OK and Cancel: REQ_CONFIRMED or REQ_CANCEL.
RequestResult AskQuestion(const PromptText& caption, const PromptText& text, PromptIcon icon = PromptIcon::Question);
/// With the caption "ZELK Message".
RequestResult AskQuestion(const PromptText& text);

/// REQ_YES, REQ_NO or REQ_CANCEL. The second button may be empty.
RequestResult ShowRequestDialog(const PromptText& caption, const PromptText& text, const PromptText& firstButton,
                                const PromptText& secondButton, const RequestOptions& options = {});
/// REQ_YES, REQ_ALTERNATIVE, REQ_NO or REQ_CANCEL.
RequestResult ShowRequestDialog3(const PromptText& caption, const PromptText& text, const PromptText& firstButton,
                                 const PromptText& secondButton, const PromptText& thirdButton,
                                 const RequestOptions& options = {});

/// The text for an `errno` value: with `system` the system's own, without dots; else the program's where it has one.
QString FormatErrorText(int code, bool system = true);
/// Shows that text and, below it, `extra` (usually a path).
void ShowSystemErrorMessage(int code, const QString& extra = {});
void ShowMemoryErrorBox();

/// The index of the chosen entry; -1 when cancelled.
int RunSelectionWindow(const QStringList& entries, const PromptText& caption = {}, int preselected = -1,
                       int extraWidth = 0);
/// The indexes of the chosen rows; nothing when cancelled.
std::optional<QList<int>> SelectRows(const RowsPrompt& prompt);
/// The entered text without control characters; nothing when cancelled.
std::optional<QString> ShowInputWindow(const InputPrompt& prompt);
/// The chosen paths; empty when cancelled.
QStringList ChooseFiles(const FilePrompt& prompt);
/// The chosen path; empty when cancelled.
QString ChooseFile(const FilePrompt& prompt);
/// The range as the user left it; nothing when cancelled.
std::optional<TimeRangePrompt> EditTimeRange(const TimeRangePrompt& prompt);

/// Opens a file, a folder or a URL with the desktop's program for it.
bool OpenWithShell(const QString& pathOrUrl);
void BeepDefault();

bool IsControlKeyDown();
bool IsAltKeyDown();
bool IsShiftKeyDown();
