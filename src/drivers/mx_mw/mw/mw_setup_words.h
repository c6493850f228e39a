#pragma once

// The words of the MW100's setup lines, by the numbers that stand for them in a setup's records.

#include <QByteArrayView>

#include <algorithm>
#include <array>

namespace mw {

inline constexpr std::array AlarmWords{"OFF", "H", "L", "DH", "DL", "RH", "RL", "TH", "TL"};
inline constexpr std::array BurnoutWords{"OFF", "UP", "DOWN"};
inline constexpr std::array FilterWords{"0", "5", "10", "20", "25", "40", "50", "100"};
/// From `MXChannelKind::AlarmRelay` on.
inline constexpr std::array RelayWords{"ALARM", "COM", "FAIL", "ERROR", "MEDIA"};

/// -1 for an unknown word.
template <std::size_t Count>
int FindWord(const std::array<const char*, Count>& words, QByteArrayView word)
{
    const auto found = std::ranges::find_if(words, [word](const char* entry) { return word.trimmed() == entry; });
    return found == words.end() ? -1 : static_cast<int>(found - words.begin());
}

} // namespace mw
