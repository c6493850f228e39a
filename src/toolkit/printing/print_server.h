#pragma once

#include <functional>

// The system's print server may take a connection and then say nothing. So a thread of its own asks it, one question at
// a time, and the GUI thread waits no longer than two seconds. GUI thread.

enum class PrinterHaste {
    CanWait, ///< after a late answer the next question is not waited for
    Needed
};

/// False when `question` does not end in time. It must own what it uses.
bool AskPrintServer(const std::function<void()>& question, PrinterHaste haste = PrinterHaste::Needed);

/// Ask this before making a `QPrinter`, which waits for the server without a limit.
bool DoesPrintServerAnswer();
/// The same for a user, who is told when it does not.
bool CanMakePrinter();
