#pragma once

#include "engine/project/import/ascii_import_settings.h"
#include "toolkit/dialogs/x_dialog.h"

#include <memory>

/// How the lines of a text file are laid out. Changes the settings on OK. GUI thread.
class DialogImportAscii : public XDialog {
public:
    enum : int {
        IdHeaderLines = 100,
        IdUseDateTime,
        IdSampleRate,
        IdDecimalChar,
        IdLineSkip,
        IdStartChar,
        IdDelimiter,
        IdEndOfLine,
        IdScript,
        IdBrowseScript,
        IdFirstFieldKind = 120,
        IdFirstFieldSkip = 130,
    };

    explicit DialogImportAscii(AsciiImportSettings& settings);

private:
    void AddLineFormat(AsciiImportSettings& settings, const Condition& usesDateTime);
    void AddScript(QString& path);
};

/// Lets imports ask with this dialog while the result lives.
std::shared_ptr<void> RegisterImportDialogs();
