#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text TitleBatchSession{1907, "Batch session"};
inline constexpr Text TitleBatchFile{2394, "Batch file"};
inline constexpr Text RunPane{33010, "RUN"};
inline constexpr Text AlarmPane{33172, "#### ALARM #### ALARM #### ALARM ####"};
inline constexpr Text MessagingPane{33173, "SMS   Initialization "};
inline constexpr Text MemoryPane{33237, "Mem: 999.9 MB"};
inline constexpr Text ProgressPane{33412, "_____________________"};
} // namespace text
