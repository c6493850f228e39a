#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text PlcEditorTitle{3290, "PLC Editor"};
inline constexpr Text UploadProgramQuestion{3298, "Saving file and uploading program to PLC?"};
inline constexpr Text WireNeedsFunction{3375,
                                        "To connect an output item to an input item you a function (E.g. <Redirect>)"};
inline constexpr Text PlcEditorTopic{24151, "plc-editor"};
inline constexpr Text DestinationCaption{3380, "Destination"};
inline constexpr Text FunctionCaption{3381, "Function"};
} // namespace text
