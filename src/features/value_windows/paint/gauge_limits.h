#pragma once

// A channel's alarm limits on its gauges: those of the levels that are on and limit the value itself. GUI thread.

#include "toolkit/paint/gauges/analog_meter.h"
#include "toolkit/paint/gauges/bar_gauge.h"

class CProject;
struct Channel;

void SetBarGaugeAlarmBands(BarGauge& gauge, const CProject& project, const Channel& channel);
void SetMeterAlarmBands(AnalogMeter& meter, const CProject& project, const Channel& channel);
