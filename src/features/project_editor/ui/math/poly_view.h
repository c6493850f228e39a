#pragma once

#include <QWidget>

struct PolynomialRecord;

/// The window that draws one polynomial, with its pairs and its coefficients.
class PolyView : public QWidget {
public:
    PolyView(const QString& caption, QWidget& owner);

    /// The record is read at every repaint, and must live as long as the window shows.
    void ShowPolynomial(const PolynomialRecord& record);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const PolynomialRecord* m_record = nullptr;
};
