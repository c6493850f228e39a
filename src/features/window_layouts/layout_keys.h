#pragma once

/// What the reader and the writer of window-layout files agree on.
struct LayoutKey {
    static constexpr const char* Header = "ZELK PWM-FILE";
    static constexpr const char* Flags = "\x01#1";
    static constexpr const char* WindowType = "#~WINDOWTYPE:";
    static constexpr int MaxTextLength = 2997; ///< with its line end it fits a reader's 3000 bytes

    // The bits of a layout's flags.
    static constexpr int KeepOthers = 0x1; ///< the windows of other projects stay open
    static constexpr int KeepOwn = 0x2;    ///< with `KeepOthers`: so do the project's
    static constexpr int Foreign = 0x4;
};
