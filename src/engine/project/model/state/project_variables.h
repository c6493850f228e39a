#pragma once

#include "common/flags.h"

#include <QString>
#include <QVariant>

#include <cstdint>
#include <mutex>
#include <vector>

/// The type number that the project file stores with a value.
enum class VariableType : std::int32_t {
    Empty = 0,
    Int16 = 2,
    Int32 = 3,
    Float = 4,
    Double = 5,
    Date = 7, ///< held as a double on the program clock
    Text = 8,
    Boolean = 11,
    Byte = 17,
};

struct VariableValue {
    VariableType type = VariableType::Empty;
    QVariant data;

    bool operator==(const VariableValue&) const = default;
};

enum class VariableFlag : std::uint32_t {
    Stored = 0x1,    ///< written to "#~VARIABLES:"
    TakenOver = 0x2, ///< goes from a working copy to the project
};

struct ProjectVariableInfo {
    Flags<VariableFlag> flags;
    QString name; ///< unique without regard to case
    VariableValue value;
};

struct ProjectVariables {
    mutable std::recursive_mutex lock;
    std::vector<ProjectVariableInfo> list; ///< in order of creation
};
