#pragma once

#include <functional>

// The system's print server may take a connection and then say nothing. So a thread of its own asks it, one question at
// a time, and the GUI thread waits no longer than two seconds, or a slow server's last answer took. Only one that has
// just answered gets ten. GUI thread.

enum class PrinterHaste {
    CanWait, ///< after a late answer the next question is not waited for
    Needed
};

/// False when `question` does not end in time. It must own what it uses.
bool AskPrintServer(const std::function<void()>& question, PrinterHaste haste = PrinterHaste::Needed);

/// Ask this before making a `QPrinter`, which waits for the server without a limit. Who can wait asks again until the
/// answer has come.
bool DoesPrintServerAnswer(PrinterHaste haste = PrinterHaste::Needed);
/// The same for a user, who may wait for as long as he likes. False when he cancels.
bool CanMakePrinter();
/// Whether a user may rather do without it: a `QPrinter` and its dialog ask it some six times.
bool IsPrintServerSlow();
