#pragma once

#include "common/numbers/value_status.h"
#include "drivers/kit/local_lines.h"

/// Numbers by which a server says that it has no value, and what outputs get in place of an invalid one.
struct OPCInvalidDataInfo {
    bool overflowEnabled = false;
    float overflowValue = 0;
    bool underflowEnabled = false;
    float underflowValue = 0;
    bool errorEnabled = false;
    float errorValue = 0;

    float outputOnOverflow = 0;
    float outputOnUnderflow = 0;
    float outputOnError = 0;
    float outputOnNoValue = 0;
    bool skipInvalidOutputs = false; ///< Then an invalid value is not written at all.

    /// Of a received number.
    ValueStatus StatusOf(float value) const;
    /// What is written for an invalid value; nothing when it is left out.
    std::optional<float> Substitute(ValueStatus status) const;

    // One line each.
    void ReadInputs(LocalLinesReader& reader);
    void ReadOutputs(LocalLinesReader& reader);
    void WriteInputs(LocalLinesWriter& writer) const;
    void WriteOutputs(LocalLinesWriter& writer) const;

    bool operator==(const OPCInvalidDataInfo&) const = default;
};
