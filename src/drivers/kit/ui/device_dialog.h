#pragma once

#include "drivers/kit/interface_checks.h"
#include "drivers/kit/management/moved_rows.h"
#include "drivers/kit/ui/interface_dialog.h"
#include "workbench/dialogs/dialog_helpers.h"

/// The highest address on a multi-drop line.
inline constexpr int LastStation = 255;

/// The frame of every device's settings dialog. A dialog places the common controls that it wants, adds its own with
/// variables of its own, and writes those into the record in `StoreSettings`. GUI thread.
class DeviceDialog : public XDialog {
public:
    static constexpr int IdSuspend = 4226;
    static constexpr int IdInterface = 2994;
    static constexpr int IdSampling = 3967;
    static constexpr int IdTest = 3011;
    static constexpr int IdTimeout = 4183;

protected:
    DeviceDialog(const UiText& title, int deviceIndex, bool viewOnly = false);

    /// The next four and the interface, as most dialogs begin.
    void AddCommonFields(Form form, int idActive, int idSpecifier, int idComment, const InterfaceOptions& options);
    Field<QCheckBox> AddActiveCheck(Form form, int id);
    void AddSuspendCheck(Form form);
    void AddSpecifierCombo(Form form, int id);
    void AddCommentEdit(Form form, int id);
    Field<XEdit> AddChannelCountEdit(Form form, int id, int maximum);
    /// For a device whose connection has no dialog of its own. Its `StoreSettings` calls `StoreTimeout`.
    Field<XEdit> AddTimeoutEdit(Form form);
    void StoreTimeout();
    void AddInterfaceButton(Form form, const InterfaceOptions& options);
    Field<XButton> AddSamplingButton(Form form);
    void AddTestButton(const UiText& caption = "Test device");

    /// On OK of an active device. False keeps the dialog open.
    virtual bool CheckInterface() { return CheckInterfaceConflicts(index); }
    /// For an instrument that proved to be of another type, with specifiers of its own.
    bool CheckSpecifierAs(DeviceType type) const;
    virtual void StoreSettings() {}
    /// For a device whose inputs or outputs projects know by their places in its lists: where `StoreSettings` will put
    /// the rows that the record has now.
    virtual MovedRows FindMovedRows() const { return {}; }
    /// For a device whose outputs stand in a list that can be edited: what each of them leads to.
    struct OutputTargets {
        QStringList stored; ///< in the record
        QStringList edited;
    };
    virtual OutputTargets FindOutputTargets() const { return {}; }
    virtual void OnInterfaceEdited(InterfaceType /*before*/) {}
    /// Writes what the test needs into the record; `OnCancel` must take it back.
    virtual void PrepareTest() {}

    bool OnValidate() final;
    void OnCancel() override;

    const int index;
    DeviceInterfaceData& device;
    /// A measurement uses the device, or the caller allows no changes.
    const bool readOnly;
    int channels;

private:
    QStringList RedirectedOutputs() const;
    bool SwitchOutputsOff(const RowMove& move);
    void StoreSuspension();

    const DeviceInterfaceSettings m_oldInterface;
    const SuspendMode m_oldSuspension;
    bool m_active;
    bool m_suspended;
    int m_specifierPosition;
    QString m_comment;
    QString m_timeout;
    DeviceCommonSettings m_sampling;
};

/// False, after a message, when a measurement has taken the device since its dialog was opened. For what would disturb
/// it: a dialog keeps no script and no client from starting one.
bool IsStillFree(int deviceIndex);

/// How one device is sampled. Changes the settings on OK.
class DialogDeviceSamplingSettings : public XDialog {
public:
    enum : int {
        IdTriggered = 3812,
        IdAutorun = 4196,
        IdFixedRate = 3896,
        IdRate = 3693,
        IdWithProject = 3701,
        IdFromProgramStart = 3537,
        IdSingleProject = 3668,
        IdOpenEachScan = 4225,
    };

    explicit DialogDeviceSamplingSettings(DeviceCommonSettings& settings, int deviceIndex = NoDevice);
};
