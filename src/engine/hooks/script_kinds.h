#pragma once

#include "engine/hooks/script_event.h"

// Further starters of scripts, beside those that `ScriptKind` names.

inline constexpr ScriptKind AsciiImportScript{236};
/// Started by another script, or by a barcode.
inline constexpr ScriptKind RequestedScript{238};
inline constexpr ScriptKind DriverScript{241};
inline constexpr ScriptKind ExternalControlScript{245};
inline constexpr ScriptKind StartupScript{248};

/// "Each scan" or "Before scan".
constexpr bool IsScanScript(ScriptKind kind)
{
    return kind == ScriptKindOf(ScriptEvent::EachScan) || kind == ScriptKindOf(ScriptEvent::BeforeScan);
}
