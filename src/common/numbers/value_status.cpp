#include "common/numbers/value_status.h"

std::string_view ValueStatusText(ValueStatus status)
{
    switch (status) {
    case ValueStatus::Valid:
        return {};
    case ValueStatus::Overflow:
        return "**OFL**";
    case ValueStatus::Underflow:
        return "**UFL**";
    case ValueStatus::NoData:
        return "  -----  ";
    case ValueStatus::MMM:
        return " *MMM* ";
    case ValueStatus::Skipped:
        return "-SKIP-";
    default:
        return "*****";
    }
}
