#pragma once

#include "drivers/universal/ad_editing.h"
#include "drivers/universal/ad_library.h"
#include "toolkit/dialogs/x_dialog.h"

class ADCommandRows;
class XListCtrl;

/// The control editor, in which the user writes the program of a device. It works on a copy. GUI thread.
class ADCmdDialog : public XDialog {
public:
    enum : int {
        IdCommandBased = 4339,
        IdReceiveOnly = 4340,
        IdLock = 3594,
        IdLockAlways = 4378,
        IdStart = 3831,
        IdStop = 3832,
        IdTestCommand = 3833,
        IdOptions = 3491,
        IdInsert = 3995,
        IdDelete = 3279,
        IdTags = 4049,
        IdLibrary = 4361,
        IdOutputs = 3549,
        IdLoad = 3355,
        IdSave = 3356,
        IdTest = 4405,
    };

    ADCmdDialog(int deviceIndex, ADDeviceSettings settings);

    /// The result after OK.
    const ADDeviceSettings& Settings() const { return m_settings; }

protected:
    bool OnValidate() override;

private:
    void AddHead();
    void AddCommandList();
    void AddTagList(Form form);
    void AddSettingButtons(Form form);
    bool MayEdit() const;
    bool MayEdit(ADMode mode) const;
    void ADUpdateEditorControls();

    void ShowSettings();
    void ReadTags();
    bool TakeEntries();

    void EditEndOfLine();
    void MoveLines(const Text& question, void (*move)(std::vector<ADCmdInfo>&, ADLineRange));
    void EditLibrary();
    void LoadSettings();
    void SaveSettings();
    void TestDevice();

    const int m_index;
    const bool m_inUse;
    ADDeviceSettings m_settings;
    ADLibrary m_library;
    RadioGroup* m_mode = nullptr;
    QCheckBox* m_lock = nullptr;
    ADCommandRows* m_rows = nullptr;
    XListCtrl* m_tags = nullptr;
};

/// On OK, changes the settings and returns the number of channels that they define.
std::optional<int> RunControlEditor(int deviceIndex, ADDeviceSettings& settings);
