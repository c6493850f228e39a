#include "trend/samples.h"

#if WITH_QCUSTOMPLOT

#include <qcustomplot.h>

std::optional<Cost> MeasureCustomPlot()
{
    QVector<double> times(Scans);
    std::vector<QVector<double>> values(Channels, QVector<double>(Scans));
    for (int scan = 0; scan < Scans; ++scan) {
        times[scan] = Start + scan * Interval;
        for (int channel = 0; channel < Channels; ++channel)
            values[channel][scan] = Sample(scan, channel);
    }
    const double sourceMegabytes = (Channels + 1.0) * Scans * sizeof(double) / (1 << 20);

    ResetPeakMemory();
    const double milliseconds = BestMilliseconds([&] {
        QCustomPlot plot;
        plot.setNotAntialiasedElements(QCP::aeAll);
        for (const QVector<double>& channel : values)
            plot.addGraph()->setData(times, channel, true);
        plot.xAxis->setRange(times.front(), times.back());
        plot.yAxis->setRange(0, 100);
        plot.toPixmap(PictureSize.width(), PictureSize.height());
    });
    // The arrays that it was loaded from are not held against it.
    return Cost{milliseconds, PeakMegabytes() - sourceMegabytes};
}

#else

std::optional<Cost> MeasureCustomPlot()
{
    return std::nullopt;
}

#endif
