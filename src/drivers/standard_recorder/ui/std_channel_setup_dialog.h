#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/standard_recorder/channel_setup.h"
#include "toolkit/dialogs/x_dialog.h"

#include <array>

class QScrollBar;

/// Edits the channels of a setup, ten at a time. GUI thread.
class StdChannelSetupDialog : public XDialog {
public:
    static constexpr int RowCount = 10;

    /// The controls of a row, by their ids.
    enum Column : int {
        ChannelLabel,
        InputType,
        Range,
        SpanLeft,
        SpanRight,
        Mode,
        ScaleLeft,
        ScaleRight,
        Decimals,
        Unit,
        ColumnCount
    };
    static int IdOf(int row, Column column);

    enum : int {
        IdScrollBar = 3179,
        IdSaveAs = 3228,
        IdSend = 2735,
    };

    /// The setup outlives the dialog, and has the edits.
    StdChannelSetupDialog(StdSetup& setup, int deviceIndex, QString path, bool readOnly);

    /// Where the edited setup belongs: the file that it came from, or the one of the last "Save as".
    const QString& FilePath() const { return m_path; }

protected:
    void OnOK() override;
    void wheelEvent(QWheelEvent* event) override;

private:
    struct Row {
        XStatic* label;
        XComboBox* inputType;
        XComboBox* range;
        XEdit* spanLeft;
        XEdit* spanRight;
        XComboBox* mode;
        XEdit* scaleLeft;
        XEdit* scaleRight;
        XComboBox* decimals;
        XEdit* unit;
    };

    enum class Spans {
        Corrected,
        AsTyped
    };

    void AddRows(bool readOnly);
    Row MakeRow(class FormTable& table, int row);
    void ShowRow(int row);
    void ShowAllRows();
    void ReadRows(Spans spans = Spans::Corrected);
    bool ReadRow(int row, Spans spans);

    void OnTypeChanged(int row);
    void OnRangeChanged(int row);
    void OnModeChanged(int row);
    void FollowSpan(int row);
    void ScrollTo(int first);
    void OnSaveAs();
    void OnSend();

    int ChannelOf(int row) const { return m_first + row; }
    int UsedRows() const;

    StdSetup& m_setup;
    const StdInputTypeTables& m_tables;
    const int m_deviceIndex;
    QString m_path;
    std::array<Row, RowCount> m_rows{};
    QScrollBar* m_scrollBar = nullptr;
    int m_first = 0;
};

/// Serves `DEV_CMD_SETUP_EDIT`: lets the user edit the named file, or else one of his choice. False when nothing was
/// saved.
bool EditStdRecorderSetup(const DriverCall& call);

void RegisterYRecorderDialogs();
