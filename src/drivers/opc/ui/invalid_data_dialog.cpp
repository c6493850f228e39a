#include "drivers/opc/ui/invalid_data_dialog.h"

namespace {

constexpr int MarkerCaptionWidth = 130;

} // namespace

DialogOPCDataDefinition::DialogOPCDataDefinition(OPCInvalidDataInfo& definitions) : XDialog("Data definitions")
{
    Form input = Body().Group("Input definitions:");
    const auto addMarker = [&input](int checkId, int valueId, const char* caption, bool& enabled, float& value) {
        const auto check = input.Check(checkId, caption, enabled);
        check->setMinimumWidth(MarkerCaptionWidth); // so that the numbers stand below each other
        input.Beside(check).Number(valueId, {}, value).EnabledIf(check);
    };
    addMarker(IdOverflowEnabled, IdOverflowValue, "Overflow value:", definitions.overflowEnabled,
              definitions.overflowValue);
    addMarker(IdUnderflowEnabled, IdUnderflowValue, "Underflow value:", definitions.underflowEnabled,
              definitions.underflowValue);
    addMarker(IdErrorEnabled, IdErrorValue, "Invalid data:", definitions.errorEnabled, definitions.errorValue);

    Form output = Body().Group("Output definitions:");
    output.Number(IdOutputOnOverflow, "Value for overflow:", definitions.outputOnOverflow);
    output.Number(IdOutputOnUnderflow, "Value for underflow:", definitions.outputOnUnderflow);
    output.Number(IdOutputOnError, "Value for invalid data:", definitions.outputOnError);
    output.Number(IdOutputOnNoValue, "Value for no data:", definitions.outputOnNoValue);
    output.Check(IdSkipInvalidOutputs, "Write only valid data", definitions.skipInvalidOutputs);
}
