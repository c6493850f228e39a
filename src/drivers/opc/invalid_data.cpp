#include "drivers/opc/invalid_data.h"

#include "common/numbers/stored_number.h"

ValueStatus OPCInvalidDataInfo::StatusOf(float value) const
{
    if (overflowEnabled && value == overflowValue)
        return ValueStatus::Overflow;
    if (underflowEnabled && value == underflowValue)
        return ValueStatus::Underflow;
    return errorEnabled && value == errorValue ? ValueStatus::Error : ValueStatus::Valid;
}

std::optional<float> OPCInvalidDataInfo::Substitute(ValueStatus status) const
{
    if (skipInvalidOutputs)
        return std::nullopt;
    switch (status) {
    case ValueStatus::Overflow:
        return outputOnOverflow;
    case ValueStatus::Underflow:
        return outputOnUnderflow;
    case ValueStatus::NoData:
        return outputOnNoValue;
    default:
        return outputOnError;
    }
}

void OPCInvalidDataInfo::ReadInputs(LocalLinesReader& reader)
{
    reader.TakeNumbers(overflowEnabled, overflowValue, underflowEnabled, underflowValue, errorEnabled, errorValue);
}

void OPCInvalidDataInfo::ReadOutputs(LocalLinesReader& reader)
{
    reader.TakeNumbers(outputOnOverflow, outputOnUnderflow, outputOnError, outputOnNoValue, skipInvalidOutputs);
}

void OPCInvalidDataInfo::WriteInputs(LocalLinesWriter& writer) const
{
    writer.Raw(FormatBytes("%d,%s,%d,%s,%d,%s,0,0,0,0,0,0,0\n", overflowEnabled, StoredNumber(overflowValue),
                           underflowEnabled, StoredNumber(underflowValue), errorEnabled, StoredNumber(errorValue)));
}

void OPCInvalidDataInfo::WriteOutputs(LocalLinesWriter& writer) const
{
    writer.Raw(FormatBytes("%s,%s,%s,%s,%d,0,0,0,0,0\n", StoredNumber(outputOnOverflow),
                           StoredNumber(outputOnUnderflow), StoredNumber(outputOnError), StoredNumber(outputOnNoValue),
                           skipInvalidOutputs));
}
