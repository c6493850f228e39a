#pragma once

#include <QString>

#include <array>
#include <bitset>
#include <cstdint>

/// A run of holding registers. A text in it has two characters to a register, and a zero when it is shorter.
struct RegisterArea {
    int first = 0;
    int count = 1;

    constexpr int End() const { return first + count; }
    constexpr bool Holds(int address) const { return address >= first && address < End(); }
};

/// The register map of a unit.
namespace ecs {

inline constexpr int RegisterCount = 2500;
inline constexpr int CoilCount = 800;
inline constexpr int InputCount = 20;

inline constexpr int ProjectCommand = 0;
inline constexpr int BatchCommand = 1; ///< in the low byte; the high byte chooses among the unit's definitions
inline constexpr RegisterArea ProjectName{3, 4};
inline constexpr int RequestFlag = 8;
inline constexpr RegisterArea UserName{9, 10};
inline constexpr RegisterArea UserId{19, 10};
inline constexpr RegisterArea Password{29, 10};
inline constexpr RegisterArea LoginTrigger{38, 4}; ///< a write that lies within it logs in
inline constexpr RegisterArea UnitMask{39, 5};
inline constexpr int RightsMask = 44;
inline constexpr int LoginResult = 90;
inline constexpr int StartResult = 91;
inline constexpr int FirstOfTexts = 99; ///< a write from here on hands the texts and inputs over
inline constexpr RegisterArea BatchCaption{100, 20};
inline constexpr RegisterArea BatchName{120, 20};
inline constexpr RegisterArea NumberCaption{140, 20};
inline constexpr RegisterArea BatchNumber{160, 20};

constexpr RegisterArea InputName(int input)
{
    return {200 + 40 * input, 20};
}

constexpr RegisterArea InputValue(int input)
{
    return {InputName(input).End(), 20};
}

inline constexpr int BatchActiveCoil = 0;
inline constexpr int LoggedInCoil = 1;

} // namespace ecs

/// The image of one Modbus unit.
struct ECSInfo {
    std::bitset<ecs::CoilCount> coils;
    std::array<std::uint16_t, ecs::RegisterCount> registers{};
    /// By first register, the areas that have got their default text or something else, which no default may replace.
    std::bitset<ecs::RegisterCount> filled;

    bool TestAndMarkFilled(RegisterArea area);
    /// Without trailing blanks.
    QString TextOf(RegisterArea area) const;
    /// Cut so that a zero follows.
    void SetText(RegisterArea area, const QString& text);
    void Clear(RegisterArea area) { SetText(area, {}); }
};
