#pragma once

#include "drivers/w750/setup/setup_image.h"
#include "toolkit/dialogs/x_dialog.h"

class DialogListCtrl;

/// Which registers of a Modbus device the controller reads. Changes them on OK.
class DialogQORNMBAddress : public XDialog {
public:
    static constexpr int IdList = 4049;

    explicit DialogQORNMBAddress(W750ModbusRegisterList& registers);

protected:
    bool OnValidate() override;

private:
    W750ModbusRegisterList& m_registers;
    DialogListCtrl* m_list;
};

/// A serial port of the controller. Changes it on OK.
class DialogQORNRTUComSettings : public XDialog {
public:
    enum : int {
        IdBaudRate = 3183,
        IdParity = 3185,
        IdDataBits = 3186,
        IdStopBits = 3187,
        IdLineType = 3188,
    };

    DialogQORNRTUComSettings(int number, W750SetupPort& port);
};
