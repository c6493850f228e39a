#pragma once

#include "drivers/darwin/darwin_system.h"
#include "drivers/kit/ui/device_dialog.h"

/// The modules of one unit, in the order of its slots. GUI thread.
class DAModuleDialog : public XDialog {
public:
    static constexpr int MainUnit = -1;

    enum : int {
        IdRelays = 4038,
        IdAddress = 2752,
    };
    static int SlotButtonId(int slot);

    /// `unit` counts the subunits from 0. The system has the edits after `IdOk`, and in any case those of the modules.
    DAModuleDialog(DarwinSystemInfo& system, int unit, bool locked);

private:
    DarwinSystemInfo::Modules& Modules();
    void ShowSlots();
    void ChooseModule(int slot);
    void ChooseAddress();

    DarwinSystemInfo& m_system;
    const int m_unit;
    const int m_slotCount;
};

/// How a system is equipped, and which of its outputs the program uses. GUI thread.
class DarwinDialog : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdTransmitAlarms = 3281,
        IdStandalone = 2672,
        IdExpandable = 2675,
        IdMath = 2695,
        IdFloppy = 2697,
        IdRrjc = 2699,
        IdMainUnit = 2668,
        IdAutoDetect = 2749,
        IdReconstruct = 2751,
        IdModuleAddress = 3013,
        IdOutputs = 4179,
    };
    static constexpr int MostSubunits = 6;
    static int SubunitButtonId(int unit);

    explicit DarwinDialog(int deviceIndex);

    /// What OK has changed, for the audit trail.
    const QStringList& Changes() const { return m_changes; }

protected:
    bool CheckInterface() override;
    void StoreSettings() override;

private:
    void AddSystem(Form form);
    void AddSubunits(Form form);
    void AddOptions(Form form);
    void AddButtons();
    void ShowSystem();
    void EditModules(int unit);
    void AutoDetect();
    void Reconstruct();
    void ProgramModuleAddress();
    void SelectOutputs();
    void NoteChanges(const DarwinSystemInfo& before);

    DarwinSystemInfo m_system;
    QStringList m_changes;
};

void RegisterDarwinDialogs();
