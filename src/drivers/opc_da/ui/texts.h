#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text EnterNewItemName{1850, "Enter new item name"};
inline constexpr Text NoOpcItemList{1854,
                                    "The OPC server doesn`t provide any item list!\nItems should be added manually."};
inline constexpr Text TopicOpc{3399, "OPC"};
} // namespace text
