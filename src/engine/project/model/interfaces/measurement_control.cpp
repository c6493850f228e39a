#include "engine/project/model/interfaces/measurement_control.h"

#include "common/time/clock.h"

TimeValue MeasurementControl::PublishedClock()
{
    return GetLocalTimeSeconds();
}
