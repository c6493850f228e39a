#pragma once

#include "platform/io/serial_line.h"
#include "toolkit/dialogs/x_dialog.h"

#include <optional>

/// The line settings of a serial port and the tty behind it. Set the fields, and read them after IdOk.
class ComDialog : public XDialog {
public:
    static constexpr int IdDevicePath = 2638;
    static constexpr int IdBaudRate = 2639;
    static constexpr int IdParity = 2642;
    static constexpr int IdDataBits = 2646;
    static constexpr int IdStopBits = 2647;
    static constexpr int IdHandshake = 2648;
    static constexpr int IdModem = 2649;

    explicit ComDialog(const UiText& title, QWidget* parent = nullptr);

    LineSettings line;
    QString devicePath; ///< empty: neither this field nor the next
    bool hasModem = false;
    bool readOnly = false;

protected:
    void OnInitDialog() override;
};

/// Lets the user change a port, 0 for COM1, or choose one first. Records and saves the change. GUI thread only.
void ConfigureComPort(std::optional<int> portIndex = std::nullopt);
