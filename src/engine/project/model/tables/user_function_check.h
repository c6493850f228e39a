#pragma once

#include <QString>

enum class UserFunctionError {
    None,
    Syntax,
    InvalidIdentifier,
    InvalidVariable,
    ForwardCall, ///< of itself or a later function
    ParameterGap,
};

struct UserFunctionCheck {
    UserFunctionError error = UserFunctionError::None;
    int parameterCount = 0;

    bool operator==(const UserFunctionCheck&) const = default;
};

/// Checks the upper-case formula of function `ownNumber`, counted from 1. Any thread.
UserFunctionCheck CheckUserFunctionFormula(const QString& formula, int ownNumber);
