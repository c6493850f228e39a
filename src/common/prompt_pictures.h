#pragma once

/// The picture of a message window that waits for an instrument.
inline constexpr int DevicePromptPicture = 4456;
