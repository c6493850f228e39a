#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/modbus/modbus_settings.h"

class ModbusListCtrl;

/// The settings of a Modbus device, with its read list and its write list. GUI thread.
class DialogModbusDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdUnit = 2752,
        IdTcp = 2987,
        IdRtu = 4310,
        IdUseFifo = 3668,
        IdSamplePeriod = 3693,
        IdTabs = 4079,
        IdReadList = 4049,
        IdWriteList = 2960,
        IdInsert = 3995,
        IdDelete = 3279,
        IdLoad = 3355,
        IdSave = 3356,
        IdSwapWords = 3543,
        IdWait = 3540,
        IdCoilsAtStart = 4370,
        IdCoilsAtStop = 3286,
        IdSerialFormat = 2786,
        IdSerialRegister = 3287,
    };

    explicit DialogModbusDevice(int deviceIndex);
    /// Shows the settings of a setup file, which OK does not store.
    DialogModbusDevice(int deviceIndex, const ModbusSettings& setup, bool viewOnly);

protected:
    bool CheckInterface() override;
    void StoreSettings() override;
    MovedRows FindMovedRows() const override;
    OutputTargets FindOutputTargets() const override;
    void OnInterfaceEdited(InterfaceType before) override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AddCommonSettings(Form form);
    void AddProtocol(Form form);
    void AddLists(Form form);
    void AddOptions(Form form);
    ModbusListCtrl& VisibleList() const;
    bool IsOnNetwork() const;
    void LoadSetup();
    void SaveSetup();

    const ModbusSettings m_oldSettings;
    ModbusSettings m_settings;
    bool m_showsSetupFile = true;
    bool m_tested = false;
    Field<XComboBox> m_unit;
    Field<RadioGroup> m_protocol;
    QTabWidget* m_tabs = nullptr;
    ModbusListCtrl* m_readList = nullptr;
    ModbusListCtrl* m_writeList = nullptr;
};

void RegisterModbusDialogs();
