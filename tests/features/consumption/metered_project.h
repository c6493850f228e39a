#pragma once

#include "common/time/locale_settings.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/recording_fixture.h"
#include "features/consumption/consumption_service.h"

inline TimeValue At(int year, int month, int day, int hour = 0, int minute = 0, int second = 0)
{
    return MakeTimeValue({day, month, year, hour, minute, second});
}

/// A scan every half hour from 30.12.2024 00:00 on. Channel 1 is a counter that rises by 10 and rolls over at 1000,
/// channel 2 a rate of 2, channel 3 a counter that rises by 1.
class MeteredProject : public RecordingFixture {
protected:
    MeteredProject()
    {
        TheLocaleSettings() = {};
        project->settings.interval.seconds = 1800;
        project->channels[0].settings.type = project->channels[2].settings.type = ChannelType::Integrator;
        project->channels[0].settings.integratorMaximum = 1000;
    }

    void RecordMeters(int first, int count)
    {
        if (first == 0)
            Prepare();
        for (int scan = first; scan < first + count; ++scan)
            Scan(Monday + scan * 1800,
                 {{0, static_cast<float>((900 + scan * 10) % 1000)}, {0, 2}, {0, static_cast<float>(scan)}});
        Flush();
        UpdateDataFileInfo(*project);
        clock.Set(Monday + (first + count) * 1800);
    }

    static constexpr int ScansPerDay = 48;
    const TimeValue Monday = At(2024, 12, 30);
    ConsumptionService service;
    Connection<ResourceAnalyses> connection{service};
};
