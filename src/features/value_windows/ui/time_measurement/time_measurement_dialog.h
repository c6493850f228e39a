#pragma once

#include "features/analysis/time_measurement/time_measurement_file.h"
#include "toolkit/dialogs/x_dialog.h"

#include <array>

class FormTable;

/// Edits a file of time measurements.
class TimeMeasurementDialog : public XDialog {
public:
    enum Id {
        IdLoad = 10,
        IdSave,
        IdSaveAs
    };

    enum class Column {
        Active,
        StartOperand,
        StartOperator,
        StartValue,
        StopOperand,
        StopOperator,
        StopValue,
        Comment
    };

    /// Rows count from 0.
    static constexpr int IdOf(int row, Column column) { return (row + 1) * 100 + static_cast<int>(column); }

    TimeMeasurementDialog();

private:
    void AddRow(FormTable& table, int row);
    void Load();
    void Save();
    void SaveAs();
    /// False, after a message, when a row is wrong.
    bool ReadRows();
    /// Makes the path the current file. False, after a message, when it cannot be written.
    bool SaveFile(const QString& path);
    void SetCurrentFile(const QString& path);

    std::array<TMInfo, TimeMeasurementCount> m_rows;
    QString m_currentFile;
};
