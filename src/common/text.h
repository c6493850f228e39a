#pragma once

#include <QString>

#include <span>

/// A numbered text. Each is a constant in its folder's texts.h; a language file can replace the wording.
struct Text {
    int id = 0;
    const char* wording = ""; ///< UTF-8
};

/// The replacement from the language file, else the built-in wording. Any thread.
QString LoadResourceText(Text text);

/// The same for a number that comes from a file or a peer; empty when no text has it.
QString LoadResourceText(int id);

/// Every numbered text of the program, sorted by number. The build gathers this table.
std::span<const Text> BuiltInTexts();
