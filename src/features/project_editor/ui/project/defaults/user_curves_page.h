#pragma once

#include "engine/project/model/settings/project_settings.h"
#include "engine/project/model/tables/user_curve_import.h"
#include "toolkit/dialogs/x_property_sheet.h"

class CProject;
class UCListCtrl;
class XTabCtrl;

class DialogImportUserCurve : public XDialog {
public:
    enum : int {
        IdLinesToSkip = 101,
        IdCharactersToSkip,
        IdEndOfLine,
        IdDecimal,
        IdTimesInFile,
        IdFixedInterval,
        IdInterval
    };

    /// Changes `layout` on OK.
    explicit DialogImportUserCurve(UserCurveImportLayout& layout);
};

/// The project's user curves. Every control writes into the current curve at once.
class DialogUserCurves : public XPropertyPage {
public:
    enum : int {
        IdCurve = 151,
        IdAddCurve,
        IdDeleteCurve,
        IdComment,
        IdRelative,
        IdDaily,
        IdWeekly,
        IdWeekdays,
        IdPoints,
        IdInsert,
        IdRemove,
        IdRepeat,
        IdInterpolation,
        IdShowInTrend,
        IdScalingChannel,
        IdColour,
        IdHide,
        IdSave,
        IdLoad,
        IdImport,
    };

    DialogUserCurves(const CProject& project, ProjectSettings& settings, bool editable);

    /// The numbers that the deleted curves had when they went, in that order.
    std::vector<int> deletedCurves;

private:
    /// A spare one while there are no curves, so that the controls have something to show.
    UserCurveInfo& Current();
    bool IsRelative();
    template <class Value, class Member>
    Bound<Value> OfCurrent(Member UserCurveInfo::*member);
    template <class Control>
    Field<Control> StoreAtOnce(Field<Control> field);

    void AddCurveSettings(Form form);
    void AddOptions(Form form, const CProject& project);
    void AddFileButtons(Form row);

    QString LineOf(int index) const;
    /// Also fills the list of curves anew.
    void SelectCurve(int index);
    void FillPointList();
    void OnAddCurve();
    void OnDeleteCurve();
    void OnTimeReferenceChosen(CurveTimeReference reference);
    void OnSave();
    void OnLoad();
    void OnImport();

    std::vector<UserCurveInfo>& m_curves;
    UserCurveInfo m_noCurve;
    int m_index = 0;
    XColorButton::CustomColours m_customColours;
    XComboBox* m_curveList = nullptr;
    XTabCtrl* m_weekdays = nullptr;
    UCListCtrl* m_points = nullptr;
};
