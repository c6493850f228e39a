#pragma once

// The small dialogs of the control editor. They change what they are given on OK only. GUI thread.

#include "drivers/universal/ad_settings.h"
#include "toolkit/dialogs/x_dialog.h"

/// The end of line of a command.
class ADSendOptionDialog : public XDialog {
public:
    enum : int {
        IdNoCharacter = 2672,
        IdCarriageReturn = 2675,
        IdLineFeed = 2677,
        IdCrLf = 2680,
        IdCharacter = 2683,
        IdFixed = 3587,
        IdHttpGet = 3588,
        IdHttpPost = 3589,
        IdEndCharacter = 3490,
        IdFixedLength = 3429,
        IdCallLibrary = 4361,
    };

    enum class LibraryOption {
        Hidden,
        Offered,
        AlwaysOn
    };

    /// Lines that receive can also have a fixed length.
    ADSendOptionDialog(ADCmdInfo& command, LibraryOption library);
};

class DialogADEvaluateOptions : public XDialog {
public:
    static constexpr int IdCallLibrary = 4361;

    explicit DialogADEvaluateOptions(ADCmdInfo& line);
};

class DialogADDll : public XDialog {
public:
    enum : int {
        IdActive = 2704,
        IdPath = 2957,
        IdBrowse = 3965
    };

    explicit DialogADDll(ADLibrarySettings& library);
};

void ADEditOutputCommands(ADDeviceSettings& settings);
