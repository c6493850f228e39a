#pragma once

#include <QString>

#include <cstdint>

/// A font as settings and layouts store it. Every field is kept, also those that painting ignores.
struct LogicalFont {
    static constexpr int NormalWeight = 400;
    static constexpr int BoldWeight = 700;
    static constexpr int MaxFaceNameLength = 31;

    std::int32_t height = 0;     ///< pixels: of the cell when positive, of the characters when negative; 0 default
    std::int32_t width = 0;      ///< of an average character; 0 to suit the height
    std::int32_t escapement = 0; ///< of the base line, in tenths of a degree counter-clockwise
    std::int32_t orientation = 0;
    std::int32_t weight = 0; ///< 100 to 900; 0 default
    std::uint8_t italic = 0;
    std::uint8_t underline = 0;
    std::uint8_t strikeOut = 0;
    std::uint8_t charSet = 0;
    std::uint8_t outPrecision = 0;
    std::uint8_t clipPrecision = 0;
    std::uint8_t quality = 0;
    std::uint8_t pitchAndFamily = 0;
    QString faceName = {};

    bool operator==(const LogicalFont&) const = default;
};
