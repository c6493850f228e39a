#pragma once

#include "drivers/kit/ui/texts.h"

namespace text {
inline constexpr Text ADSendData{1734, "Send data"};
inline constexpr Text ADReceiveData{1735, "Receive data"};
inline constexpr Text ADEvaluateChannelValue{1736, "Evaluate channel value"};
inline constexpr Text ADNoOperation{1737, "No operation"};
inline constexpr Text ADWait{1883, "Wait"};
inline constexpr Text ADSendCommands{2049, "Send commands"};
inline constexpr Text ADReadField{2311, "Read field"};
inline constexpr Text ADStartChannel{2313, "Start chn"};
inline constexpr Text ADEndChannel{2314, "End chn"};
inline constexpr Text ADSettingFiles{2411, "AllDRV setting files (*.adv)"};
inline constexpr Text ADDeleteLines{2414, "Delete lines (position, count)"};
inline constexpr Text ADTagStart{3080, "Tag start"};
inline constexpr Text ADTagEnd{3081, "Tag end"};
inline constexpr Text ADTagWithoutPattern{
    3082, "Error in tag list line %d: Tag start and stop identifier must not be empty!"};
inline constexpr Text ADNoTestCommand{
    3326, "Now test command string defined! Only basic interface test without communication is possible!"};
inline constexpr Text ADHelpTopic{3393, "AllDrv"};
inline constexpr Text ADNoAnswer{3536, "No answer"};
inline constexpr Text ADAnswerWithCarriageReturn{3537, "Answer with carriage return"};
inline constexpr Text ADAnswerWithLineFeed{3538, "Answer with line feed"};
} // namespace text
