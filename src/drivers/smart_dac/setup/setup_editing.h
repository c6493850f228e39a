#pragma once

#include "drivers/kit/setup_cell.h"
#include "drivers/smart_dac/setup/setup_model.h"

enum class SmartDacPage {
    Input,
    Alarms,
    Extras,
    Math,
    Constants
};

/// The columns of each page. The first holds the marks, the second names the channel.
struct SmartDacColumn {
    static constexpr int Channel = 1;

    enum Input : int {
        Mode = 2,
        Range,
        SpanMin,
        SpanMax,
        Calculation,
        Decimals,
        ScaleMin,
        ScaleMax,
        Unit,
        Reference, ///< Of a difference, or the source of an analog output.
        Bias,      ///< Or the preset of an analog output.
    };
    enum Alarms : int {
        FirstLevel = 2, ///< Each level has the next four.
        AlarmKind = 0,
        AlarmValue,
        Hysteresis,
        Relay,
        ColumnsPerLevel,
        Delay = FirstLevel + SmartDacAlarmLevelCount * ColumnsPerLevel,
    };
    enum Extras : int {
        Tag = 2,
        TagNumber,
        Filter,
        Burnout,
        Average
    };
    enum Math : int {
        On = 2,
        Expression,
        MathDecimals,
        Low,
        High,
        MathUnit
    };
    static constexpr int Constant = 1;
};

/// Edits a setup as a table, in the units that users know. Nothing reaches the setup before `StoreEdits`. GUI thread.
class SmartDacSetupEditing {
public:
    struct Row {
        SmartDacModuleKind moduleKind = SmartDacModuleKind::None;
        SmartDacSetupChannelInfo channel = {};
        bool edited = false;
    };

    explicit SmartDacSetupEditing(SmartDacSetupInfo& setup);

    const std::vector<Row>& Channels() const { return m_rows; }
    int MathNumber(int position) const { return m_mathChannels.at(position).number; }
    /// On the alarm page the math channels follow the others.
    int RowCount(SmartDacPage page) const;
    SetupCell Cell(SmartDacPage page, int row, int column) const;
    /// Takes what the user chose or typed, as near as the channel allows.
    void SetCell(SmartDacPage page, int row, int column, const QString& value);

    /// What the user is asked when one value shall go to all marked rows; nothing when the column has none for them.
    std::optional<SetupCell> OfferForColumn(SmartDacPage page, int column, const std::vector<int>& marked) const;
    /// Sets it in those of the rows that can have it.
    void SetColumn(SmartDacPage page, int column, const std::vector<int>& marked, const QString& value);

    void StoreEdits();

private:
    SetupCell InputCell(const Row& row, int column) const;
    SetupCell ScalingCell(const Row& row, int column) const;
    SetupCell OutputCell(const Row& row, int column) const;
    SetupCell AlarmCell(int row, int column) const;
    void SetInputCell(Row& row, int column, const QString& value);
    void SetScalingCell(Row& row, int column, const QString& value);
    void SetCalculation(Row& row, SmartDacCalculation calculation);
    void SetAlarmCell(int row, int column, const QString& value);
    std::optional<SetupCell> OfferInput(const Row& first, int column) const;
    bool TakesColumn(const Row& first, const Row& row, int column, const QString& value) const;
    QStringList ModeNames(const Row& row) const;

    SmartDacSetupInfo& m_setup;
    std::vector<Row> m_rows;
    std::vector<SmartDacMathChannelInfo> m_mathChannels;
    std::vector<double> m_constants;
    QStringList m_relays;
    QStringList m_inputs;     ///< The channels that a difference can refer to.
    QStringList m_references; ///< Those and the math and communication channels.
};
