#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text InvalidLoginName{1601, "Invalid login name or user id!"};
inline constexpr Text InvalidPassword{1602, "Invalid password!"};
inline constexpr Text InvalidPasswordCharacter{
    1682, "Invalid character for password\nUse A-Z,a-z or 0-9 or _!?%&$§/()=+*~#-<>|@,;: "};
inline constexpr Text PasswordsNotEqual{2067, "Passwords are not equal!"};
inline constexpr Text PasswordNeedsCharacters{2069, "Password needs %d characters!"};
inline constexpr Text NoAccessToUserFile{2070, "No access to user login file at this moment!"};
inline constexpr Text AccountExpired{2074, "Your account has expired!\nYour login is now disabled!"};
inline constexpr Text LoginTemporarilyDisabled{
    2090, "The login has been temporarily disabled, because of too many invalid login tries."};
inline constexpr Text TooManyLoginAttempts{2095, "Too many invalid login attempts for user < %s > !"};
inline constexpr Text PasswordUsedWithName{
    2096, "Combination of User name and Password has been used in the past and is not allowed anymore!"};
inline constexpr Text PasswordUsedWithId{
    2097, "Combination of User ID and Password has been used in the past and is not allowed anymore!"};
inline constexpr Text CloseAllConfigurationWindows{2446, "Please close all configuration windows!"};
inline constexpr Text PasswordBlocked{2690, "This password is blocked by the administrator and cannot be used!"};
inline constexpr Text PasswordNeedsBothCases{2742, "Password must contain uppercase and lowercase letters!"};
inline constexpr Text PasswordNeedsLettersAndDigits{2743, "Password must contain letters and digits!"};
inline constexpr Text DirectoryLoginFailed{3020, "Unable to log into Windows"};
} // namespace text
