#pragma once

#include <QList>
#include <QSize>
#include <QStringList>

#include <optional>

class CProject;

/// For the dialog "Continue autofile saving".
struct AutoFileNumberPrompt {
    int proposal = 0;
    int latest = 0;
    int endNumber = 0; ///< the answer lies from 0 to this
};

struct ValidationReport {
    QString title;
    QStringList columns;
    QList<int> columnWidths;
    QStringList lines; ///< columns separated by tabs
    QSize size;
};

/// The windows that recording needs: `Connected<RecordingPrompts>()`. Called on the GUI thread only.
class RecordingPrompts {
public:
    virtual ~RecordingPrompts() = default;

    /// The number of the automatic file with which a measurement goes on; nothing when cancelled.
    virtual std::optional<int> AskAutoFileNumber(const AutoFileNumberPrompt&) { return std::nullopt; }

    virtual void ShowValidationReport(CProject&, const ValidationReport&) {}

    // The progress bar in the status bar. These handle no events.
    virtual void ShowStatusProgress(int /*total*/) {}
    virtual void SetStatusProgress(int /*done*/) {}
    virtual void HideStatusProgress() {}
};
