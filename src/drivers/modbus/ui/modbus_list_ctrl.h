#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/modbus/modbus_settings.h"

/// Shows the read list or the write list of a Modbus device, and writes every edit into it at once. A click on a
/// heading sets that column in all marked rows. GUI thread.
class ModbusListCtrl : public MarkedListCtrl {
public:
    enum class Direction {
        Read,
        Write
    };
    enum class Column {
        Mark,
        Address,
        Output,
        Type,
        Sign,
        Unit,
        Tag,
        Minimum,
        Maximum,
        Divisor,
        Preset
    };

    ModbusListCtrl(Direction direction, std::vector<ModbusChannelInfo>& entries, bool readOnly);

    /// After the entries were changed from outside. Clears the marks.
    void Fill();
    /// Asks for a run of new entries.
    void InsertChannels();
    void DeleteMarkedChannels();

protected:
    void OnCellChoiceSelected(int row, int column, int index) override;
    bool OnCellEditEnd(int row, int column, QString& typed) override;
    bool OnColumnClick(int column) override;

private:
    void ShowRow(int row);
    bool HasValue(const ModbusChannelInfo& entry, Column column) const;
    void SetChoice(ModbusChannelInfo& entry, Column column, int choice) const;
    void ChangeMarked(const std::function<void(ModbusChannelInfo&)>& change);

    const Direction m_direction;
    const std::vector<Column> m_columns;
    std::vector<ModbusChannelInfo>& m_entries;
    const bool m_readOnly;
};
