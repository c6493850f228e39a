#pragma once

#include <QByteArray>
#include <QPaintDevice>
#include <QSize>
#include <QString>

#include <memory>

/// A paint device that records an enhanced metafile (EMF): lines, filled shapes and text in whole pixels, with
/// rectangular clipping. Gradients become their first colour, and images are left out. Painted once.
class Metafile : public QPaintDevice {
public:
    Metafile(QSize size, const QString& description);
    ~Metafile() override;

    QPaintEngine* paintEngine() const override;
    /// The file, once the painter has ended.
    QByteArray Bytes() const;

protected:
    int metric(PaintDeviceMetric metric) const override;

private:
    class Engine;

    QSize m_size;
    QString m_description;
    std::unique_ptr<Engine> m_engine;
};
