#pragma once

#include "drivers/kit/setup_cell.h"
#include "drivers/mx_mw/setup/mx_setup_row.h"
#include "engine/devices/table/device_types.h"

enum class MXPage {
    Input,
    Alarms,
    Extras,
    Math,
    Constants
};

/// The columns of each page. The first holds the marks; on the pages of the channels the second names the channel.
struct MXColumn {
    static constexpr int Channel = 1;

    enum Input : int {
        Mode = 2,
        Range,
        SpanMin,
        SpanMax,
        Scaling,
        Decimals,
        ScaleMin,
        ScaleMax,
        Unit,
        Delta,
        Reference
    };
    enum Alarms : int {
        FirstLevel = 2, ///< Each level has the next four.
        AlarmType = 0,
        AlarmValue,
        Hysteresis,
        Relays,
        ColumnsPerLevel,
        Delay = FirstLevel + MXAlarmLevelCount * ColumnsPerLevel,
    };
    enum Extras : int {
        Tag = 2,
        Comment,
        Filter,
        Burnout,
        JunctionType,
        JunctionVoltage,
        PowerOn,
        Error,
        Preset
    };
    enum Math : int {
        On = 1,
        Expression,
        MathDecimals,
        Low,
        High,
        MathUnit
    };
    static constexpr int Constant = 1;
};

/// Edits a setup as a table, in the units that users know. Nothing reaches the setup before `StoreEdits`. GUI thread.
class MXSetupEditing {
public:
    struct Row {
        MXSetupRow values;
        MXSetupChannelInfo channel; ///< Its tag, comment and relays are edited here.
        std::size_t position = 0;   ///< In the setup.
        bool edited = false;
    };

    explicit MXSetupEditing(MXSetupData& setup);

    bool IsMW100() const { return m_setup.deviceType == DeviceType::MW100; }
    int AlarmLevels() const { return IsMW100() ? MXAlarmLevelCount : 2; }
    /// Channels without a module have no row.
    const std::vector<Row>& Channels() const { return m_rows; }
    int RowCount(MXPage page) const;
    SetupCell Cell(MXPage page, int row, int column) const;
    /// Takes what the user chose or typed, as near as the channel allows.
    void SetCell(MXPage page, int row, int column, const QString& value);

    /// See `SetupListCtrl`.
    std::optional<SetupCell> OfferForColumn(MXPage page, int column, const std::vector<int>& marked) const;
    void SetColumn(MXPage page, int column, const std::vector<int>& marked, const QString& value);

    void StoreEdits();

private:
    SetupCell InputCell(const Row& row, int column) const;
    SetupCell AlarmCell(const Row& row, int column) const;
    SetupCell ExtrasCell(const Row& row, int column) const;
    void SetInputCell(Row& row, int column, const QString& value) const;
    void SetAlarmCell(Row& row, int column, const QString& value) const;

    MXSetupData& m_setup;
    std::vector<Row> m_rows;
    std::vector<MXMathChannelInfo> m_mathChannels;
    std::vector<float> m_constants;
    QStringList m_relays; ///< The channel numbers of those that the unit has.
};
