#include "trend/samples.h"

#if WITH_QCUSTOMPLOT

#include <qcustomplot.h>

std::function<void(QSize)> MakeCustomPlot()
{
    QVector<double> times(Scans);
    std::vector<QVector<double>> values(Channels, QVector<double>(Scans));
    for (int scan = 0; scan < Scans; ++scan) {
        times[scan] = Start + scan * Interval;
        for (int channel = 0; channel < Channels; ++channel)
            values[channel][scan] = Sample(scan, channel);
    }
    return [times, values](QSize size) {
        QCustomPlot plot;
        plot.setNotAntialiasedElements(QCP::aeAll);
        for (const QVector<double>& channel : values)
            plot.addGraph()->setData(times, channel, true);
        plot.xAxis->setRange(times.front(), times.back());
        plot.yAxis->setRange(0, 100);
        plot.toPixmap(size.width(), size.height());
    };
}

#else

std::function<void(QSize)> MakeCustomPlot()
{
    return {};
}

#endif
