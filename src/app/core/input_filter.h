#pragma once

#include <QObject>
#include <QPoint>

class QKeyEvent;

/// Sees all input before the windows do: holds it back while a login is required, notes the user's activity for the
/// automatic logout, handles the shortcuts that work everywhere, and collects what a bar-code reader types. Active for
/// as long as it lives.
class InputFilter : public QObject {
public:
    InputFilter();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool OnKeyPress(const QKeyEvent& key);
    bool CollectBarcode(const QKeyEvent& key);

    QPoint m_lastMousePosition;
    QString m_barcode;
    quint64 m_lastKeyTime = 0; ///< in milliseconds, as the events have it
};
