#include "drivers/mx_mw/setup/mx_output_lists.h"

#include "common/format.h"
#include "drivers/kit/io_points.h"
#include "drivers/mx_mw/setup/mx_equipment.h"

void RegisterMXDigitalOutputs(const DriverCall& call, const MXEquipment& equipment)
{
    for (int number = 0; number < std::ssize(equipment.digitalOutputs); ++number) {
        DigitalOutputInfo output = MakeDigitalOutput(call.index, number);
        output.name = Format("%s: R%02d", call.device.name, equipment.digitalOutputs[number]);
        RegisterDigitalOutput(output);
    }
}

void RegisterMXAnalogOutputs(const DriverCall& call, const MXEquipment& equipment)
{
    for (int number = 0; number < std::ssize(equipment.analogOutputs); ++number)
        AddAnalogOutput(MakeAnalogOutput(call.index, number, Format("A%02d", equipment.analogOutputs[number])));
    call.own.analogOutputCount = static_cast<int>(equipment.analogOutputs.size());
}
