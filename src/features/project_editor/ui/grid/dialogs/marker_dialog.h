#pragma once

#include "toolkit/dialogs/x_dialog.h"

/// The drop-down list of the marker kinds.
class MarkerBox : public XComboBox {
public:
    explicit MarkerBox(QWidget* parent = nullptr);
};

/// Asks for one marker kind.
class MarkerDialog : public XDialog {
public:
    static constexpr int IdList = 100;

    MarkerDialog();

    int marker = 0;

protected:
    void OnInitDialog() override;
    void OnOK() override;

private:
    MarkerBox* m_box;
};
