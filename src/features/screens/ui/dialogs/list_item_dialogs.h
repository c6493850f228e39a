#pragma once

#include "features/screens/ui/dialogs/item_dialog.h"

// The dialogs of the items that have a list of values or of actions.

class ItemListCtrl;

class ListItemDialog : public ItemDialog {
protected:
    using ItemDialog::ItemDialog;

    /// Each with its two buttons.
    Form AddValueList(Form form);
    void AddActionList(ItemListCtrl* list);

private:
    Form AddList(Form form, ItemListCtrl* list, const UiText& add, int deleteId, const UiText& remove);
};

class DialogSWEditorText : public ListItemDialog {
public:
    enum {
        IdDynamic = 2782,
        IdChannelValue = 3018,
        IdOfChannel = 3019,
        IdAppendUnit = 3021,
        IdRegisterNumber = 3219,
        IdDynamicRegister = 3220,
        IdPointOffset = 3387,
        IdDecimals = 3646,
        IdFont = 3660,
        IdFixedText = 3740,
        IdDynamicChannel = 3798,
        IdAlignment = 4305,
        IdRegister = 4393,
        IdOfRegister = 4394,
    };

    DialogSWEditorText(const SWItemInfo& item, const ItemContext& context);

private:
    void AddSources(Form form);
    void AddLook(Form form);
    bool IsSource(SWTextSource source) const { return m_source->Index() == static_cast<int>(source); }
    void ChooseFont();
    void Finish() override;

    Field<RadioGroup> m_source;
    QString m_fixedText;
    QString m_register;
    QString m_dynamicRegister;
    int m_channel = 1;
    int m_dynamicChannel = 1;
};

class DialogSWEditorLED : public ListItemDialog {
public:
    enum {
        IdChannelList = 4130,
        IdShape = 4388
    };

    DialogSWEditorLED(const SWItemInfo& item, const ItemContext& context);

private:
    void AddSource();
    SWLedKind Kind() const { return static_cast<SWLedKind>(m_kind->currentIndex()); }
    void FollowKind();
    void OnInitDialog() override { FollowKind(); }
    void Finish() override;

    Field<XComboBox> m_kind;
    Field<XComboBox> m_source;
    Field<RadioGroup> m_mode;
    Field<RadioGroup> m_colors;
};

class DialogSWEditorMultiBitmap : public ListItemDialog {
public:
    enum {
        IdBrowseStandard = 3701,
        IdBrowseAlarm = 3702,
        IdStandardFile = 4223,
        IdAlarmFile = 4224
    };

    DialogSWEditorMultiBitmap(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;

    QString m_standardFile;
    QString m_alarmFile;
};

class DialogSWEditorButton : public ListItemDialog {
public:
    enum {
        IdColored = 3888,
        IdStandard = 4372
    };

    DialogSWEditorButton(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;

    QString m_file;
};

class DialogSWEditorSlider : public ListItemDialog {
public:
    enum {
        IdStartValue = 2971,
        IdLow = 3019,
        IdHigh = 3020,
        IdPage = 3886,
        IdVertical = 4390,
        IdHorizontal = 4391,
        IdTicks = 4392
    };

    DialogSWEditorSlider(const SWItemInfo& item, const ItemContext& context);

private:
    void Finish() override;
};
