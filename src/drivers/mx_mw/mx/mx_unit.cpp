#include "drivers/mx_mw/mx/mx_unit.h"

#include "common/format.h"
#include "common/log/log.h"
#include "drivers/kit/function_table.h"
#include "drivers/kit/start_messages.h"
#include "drivers/mx_mw/mx/texts.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"
#include "platform/code_page.h"

#include <array>
#include <cstring>

namespace {

constexpr double TimeoutMargin = 0.99;
constexpr double LeastTimeout = 5;

FunctionTable<ZelkMxFunctions>& UnitLibrary()
{
    static FunctionTable<ZelkMxFunctions> table("daqmx.so", "ZelkMxGetFunctions", ZELK_MX_INTERFACE);
    return table;
}

FunctionTable<ZelkMxSearchFunctions>& SearchLibrary()
{
    static FunctionTable<ZelkMxSearchFunctions> table("daqmxinitcomm.so", "ZelkMxGetSearchFunctions",
                                                      ZELK_MX_INTERFACE);
    return table;
}

} // namespace

bool LoadMXLibraries()
{
    if (UnitLibrary().Load() && SearchLibrary().Load())
        return true;
    ReportStartProblem(LoadResourceText(text::MxLibraryMissing));
    return false;
}

bool AreMXLibrariesLoaded()
{
    return UnitLibrary().Loaded() && SearchLibrary().Loaded();
}

const ZelkMxSearchFunctions* MXSearchFunctions()
{
    return SearchLibrary().Loaded();
}

const ZelkMxFunctions* MXUnit::Functions()
{
    return UnitLibrary().Loaded();
}

MXUnit& MXUnit::Of(int index)
{
    // The libraries must outlive the units.
    UnitLibrary();
    static std::array<MXUnit, MaxDevices + 1> units;
    return units.at(index);
}

int MXUnit::Connect(const DeviceInterfaceData& device)
{
    if (!LoadMXLibraries())
        return ZELK_MX_NOT_CONNECTED;
    const QByteArray address = ResolveHostAddress(device.netAddress).toLatin1();
    const ZelkMxFunctions& functions = *Functions();
    const std::scoped_lock lock(m_mutex);
    if (m_unit)
        return 0;
    ZelkMxUnit* const unit = functions.create();
    int result = ZELK_MX_NOT_CONNECTED;
    if (unit)
        platform::TakeWaitTurnsDuring([&] { result = functions.open(unit, address.constData(), Port); });
    if (result == 0) {
        m_unit = unit;
        return 0;
    }
    if (unit)
        functions.destroy(unit);
    WriteTrace(Format("MX Error %d", result));
    WriteTrace(Format("API %d.%d", functions.version, functions.revision));
    return result;
}

void MXUnit::Disconnect()
{
    const std::scoped_lock lock(m_mutex);
    if (!m_unit)
        return;
    if (const int result = Functions()->close(m_unit); result != 0)
        WriteTrace(Format("MX Close error: %d", result));
    Functions()->destroy(std::exchange(m_unit, nullptr));
}

bool MXUnit::RestoreTimeout(const DeviceInterfaceData& device)
{
    return Call(&ZelkMxFunctions::setTimeout, static_cast<int>(std::max(device.timeout + TimeoutMargin, LeastTimeout)));
}

QString MXText(const char (&text)[ZELK_MX_TEXT])
{
    return FromCodePage(QByteArrayView(text, static_cast<qsizetype>(strnlen(text, ZELK_MX_TEXT))));
}

void SetMXText(char (&target)[ZELK_MX_TEXT], const QString& text)
{
    const QByteArray bytes = ToCodePage(text).left(ZELK_MX_TEXT - 1);
    std::ranges::fill(target, '\0');
    std::ranges::copy(bytes, target);
}
