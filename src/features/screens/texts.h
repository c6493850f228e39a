#pragma once

#include "common/text.h"

namespace text {

inline constexpr Text ActionLogEvent{2022, "Log event"};
inline constexpr Text DeleteScreenPage{2864, "Delete page and all its items?"};
inline constexpr Text ActionSetOutputs{3141, "Set digital outputs"};
inline constexpr Text ActionClearOutputs{3142, "Clear digital outputs"};
inline constexpr Text ActionToggleOutputs{3143, "Toggle digtial outputs"};
inline constexpr Text ActionPulseOutputs{3198, "Pulse digital outputs"};
inline constexpr Text PulseLengthPrompt{3199, "Pulse length [s]"};
inline constexpr Text ActionSetAnalog{3200, "Set analog outputs"};
inline constexpr Text RegisterPrompt{3209, "Register"};
inline constexpr Text ActionSetRegister{3210, "Set register"};
inline constexpr Text ActionInputAnalog{3222, "Set analog outputs with user input"};
inline constexpr Text EnterOutputValue{3223, "Enter new output value"};
inline constexpr Text ActionInputRegister{3237, "Set register with user input"};
inline constexpr Text ActionJumpPage{3238, "Jump page"};
inline constexpr Text ActionStartProject{3241, "Start project"};
inline constexpr Text ActionStopProject{3242, "Stop project"};
inline constexpr Text AccessGroup{3252, "Access group"};
inline constexpr Text ActionResourceAnalysis{3327, "Resource analysis"};
inline constexpr Text ScreenEditorTopic{3459, "Process_monitoring_editor"};

} // namespace text
