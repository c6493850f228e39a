#include "drivers/mx_mw/setup/mx_modules.h"

#include "drivers/mx_mw/texts.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::array<MXModule, MXModuleKindCount> Modules{{
    {"", 0, 0, 0, text::NoModule},
    {"MX110-UNV-H04", 0xF0000010, 4, 0, text::Universal4Module},
    {"MX110-UNV-M10", 0xF0001C10, 10, 0, text::Universal10Module},
    {"MX115-D05-H10", 0x10003010, 10, 0, text::DigitalInputs5VModule},
    {"MX125-MKC-M10", 0x00402010, 0, 10, text::DigitalOutputsModule},
    {"MX110-V4R-M06", 0xB0101F10, 6, 0, text::FourWireModule},
    {"MX120-VAO-M08", 0x0080C010, 0, 8, text::AnalogOutputsModule},
    {"MX115-D24-H10", 0x10003210, 10, 0, text::DigitalInputs24VModule},
    {"MX110-VTD-L30", 0xD0001130, 10, 0, text::VtdModule},
    {"MX114-PLS-M10", 0x0400B010, 10, 0, text::PulseModule},
}};

template <class Predicate>
MXModuleKind FindKind(Predicate isSought)
{
    const auto found = std::find_if(Modules.begin() + 1, Modules.end(), isSought);
    return found == Modules.end() ? MXModuleKind::None : static_cast<MXModuleKind>(found - Modules.begin());
}

} // namespace

const MXModule& MXModuleOf(MXModuleKind kind)
{
    const auto position = static_cast<std::size_t>(kind);
    return Modules[position < Modules.size() ? position : 0];
}

MXModuleKind MXFindModule(QByteArrayView model)
{
    return FindKind([model](const MXModule& module) { return model == module.model; });
}

MXModuleKind MXFindModule(std::uint32_t code)
{
    return FindKind([code](const MXModule& module) { return code == module.code; });
}
