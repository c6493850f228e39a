#include "features/thermal/ui/thermal_feature.h"

#include "common/connector.h"
#include "engine/hooks/thermal_images.h"
#include "features/thermal/ui/device_image_view.h"
#include "features/thermal/ui/live_image_views.h"
#include "features/thermal/ui/profile_view.h"
#include "features/thermal/ui/replay_view.h"

namespace {

class ThermalWindows : public ThermalImages {
public:
    void ThermoImageAction(CProject& project, const QString& parameters) override
    {
        OpenAlarmThermoWindow(project, parameters);
    }

private:
    Connection<ThermalImages> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterThermalWindows()
{
    WindowRegistry& registry = TheWindowRegistry();
    registry.Register(WindowKind::Thermal, MakeProjectImageFrame);
    registry.Register(WindowKind::ThermalReplay, MakeReplayFrame);
    registry.Register(WindowKind::ThermalAlarm, MakeAlarmImageFrame);
    registry.Register(WindowKind::ThermalDevice, MakeDeviceImageFrame);
    registry.Register(WindowKind::ThermalProfile, MakeProfileFrame);
    registry.Register(WindowKind::ThermalWindowProfile, MakeProfileFrame);
    DefineThermalCommands();
    return std::make_shared<ThermalWindows>();
}
