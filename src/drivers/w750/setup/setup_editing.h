#pragma once

#include "common/geometry/color.h"
#include "drivers/kit/setup_cell.h"
#include "drivers/w750/setup/setup_image.h"

enum class W750SetupPage {
    Input,
    Alarms, ///< Of the input channels, then of the math channels.
    Math,
    ModbusRtu,
    ModbusTcp,
    ModbusOutputs
};

/// The columns of each page. The first holds the marks; on the first two pages the second names the channel.
struct W750SetupColumn {
    static constexpr int Channel = 1;

    enum Input : int {
        Scaling = 2,
        SpanMin,
        SpanMax,
        ScaleMin,
        ScaleMax,
        Unit,
        Average
    };
    enum Alarms : int {
        FirstAlarm = 2, ///< Each alarm has the next six.
        AlarmType = 0,
        Limit,
        Delay,
        Hysteresis,
        Relay,
        RelayMode,
        ColumnsPerAlarm
    };
    enum Math : int {
        On = 1,
        Formula,
        MathUnit
    };
    /// Of both kinds.
    enum ModbusDevice : int {
        Port = 1,
        Host = 1,
        Id,
        SampleRate,
        Registers,
        Marker
    };
    enum ModbusOutput : int {
        Device = 1,
        Format,
        Address
    };
};

/// Edits a setup as six tables. Fields that nobody edits keep their exact values. GUI thread.
class W750SetupEditing {
public:
    struct ChannelLabel {
        QString text;
        Color color;
    };

    explicit W750SetupEditing(W750SetupImage& setup);

    int RowCount(W750SetupPage page) const;
    QString RowText(W750SetupPage page, int row) const;
    /// On the first two pages.
    ChannelLabel Label(int row) const;

    SetupCell Cell(W750SetupPage page, int row, int column) const;
    void SetCell(W750SetupPage page, int row, int column, const QString& value);

    /// See `SetupListCtrl`.
    std::optional<SetupCell> OfferForColumn(W750SetupPage page, int column) const;
    void SetColumn(W750SetupPage page, int column, const std::vector<int>& marked, const QString& value);

    /// The serial port of an RTU device; null while it has none.
    W750SetupPort* PortOf(int row, int* number = nullptr);
    /// Of a Modbus device.
    W750ModbusRegisterList& RegistersOf(W750SetupPage page, int row);

    /// Gives fields that hold nothing sensible the values that the tables show for them.
    void StoreEdits();

private:
    W750SetupChannel& ChannelAt(int row) const { return m_setup.channels[m_channels[row]]; }
    W750SetupAlarms& AlarmsAt(int row) const;
    bool HasChannel(int row) const { return row < static_cast<int>(m_channels.size()); }
    SetupCell AlarmCell(const W750SetupAlarm& alarm, int part) const;
    void Store(W750SetupPage page, int row, int column, const QString& value);
    void StoreAlarm(W750SetupAlarm& alarm, int part, const QString& value) const;
    void Tidy(W750SetupAlarms& alarms) const;

    W750SetupImage& m_setup;
    const QStringList m_relays;
    std::vector<std::size_t> m_channels; ///< Those in use.
    std::vector<ChannelLabel> m_labels;
};
