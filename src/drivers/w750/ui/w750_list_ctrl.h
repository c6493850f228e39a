#pragma once

#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/w750/w750_settings.h"

/// The module types that a user can choose: those with a number, then plain digital modules by their size.
class W750ModuleTypes {
public:
    W750ModuleTypes();

    const QStringList& Names() const { return m_names; }
    int IdentifierAt(int choice) const { return m_identifiers[choice]; }
    int ChoiceOf(int identifier) const;

private:
    void Add(int identifier, const QString& name);

    std::vector<int> m_identifiers;
    QStringList m_names;
    int m_firstDigitalInput;
    int m_firstDigitalOutput;
};

/// The modules of a device. GUI thread.
class W750ListCtrl : public MarkedListCtrl {
public:
    /// Edits the modules in place.
    W750ListCtrl(W750DeviceInfo& settings, bool readOnly);

    /// After a change of the modules by another than this list.
    void Fill();
    void Insert(int position, int count);
    void DeleteMarked();

    std::function<void()> onChange;

protected:
    void OnCellChoiceSelected(int row, int column, int index) override;
    bool OnCellButton(int row, int column, QString& text) override;
    bool OnColumnClick(int column) override;

private:
    enum Column : int {
        Type = 1,
        Variant,
        Options,
        Channels,
        ChannelNames
    };

    void ShowRow(int row);
    void Refresh();
    bool EditOptions(W750ModuleInfo& module) const;

    const W750ModuleTypes m_types;
    W750DeviceInfo& m_settings;
    const bool m_readOnly;
};
