#include "app/alarm_window_feature.h"

#include "app/core/application.h"
#include "app/core/main_tick.h"
#include "common/connector.h"
#include "features/alarms/ui/online/alarm_online_window.h"

namespace {

class TickAlarmAnnouncer : public AlarmAnnouncer {
public:
    void CheckNewAlarms() override { TheApp().Tick().Alarms().CheckNewAlarms(AlarmWatch::Mode::Periodic); }
    void SwitchSoundOff() override { TheApp().Tick().Alarms().SwitchSoundOff(); }

private:
    Connection<AlarmAnnouncer> m_connection{*this};
};

} // namespace

std::shared_ptr<void> RegisterAlarmWindowFeature()
{
    RegisterOnlineAlarmWindow();
    return std::make_shared<TickAlarmAnnouncer>();
}
