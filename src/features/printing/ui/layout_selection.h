#pragma once

// Choosing the layout of a printout. GUI thread only.

#include "common/time/time_text.h"
#include "features/printing/paint/filled_layout.h"
#include "toolkit/dialogs/x_dialog.h"
#include "toolkit/printing/print_document.h"

class SelectLayout : public XDialog {
public:
    enum class Choice {
        None,
        Standard,
        FromDisk,
        Default,
        Current
    };
    enum ControlId {
        IdNone = 2764,
        IdStandard = 2767,
        IdDefault = 2770,
        IdFromDisk = 2773,
        IdCurrent = 2783,
        IdOptions = 2938
    };

    SelectLayout(const LayoutRequest& request, bool hasDefault, bool hasCurrent);

    Choice choice;
};

class DialogSelectLayoutOptions : public XDialog {
public:
    enum ControlId {
        IdEndTime = 2570,
        IdStartTime = 2567,
        IdUnit = 3021,
        IdSetRange = 3496,
        IdSpan = 3740,
        IdFast = 3828,
        IdPages = 3886,
        IdRange = 4135,
        IdByCount = 4298,
        IdByTime = 4299
    };

    DialogSelectLayoutOptions(const CProject* project, const LayoutPrintOptions& preset);

    LayoutPrintOptions options;

private:
    void ChooseRange();
    void ShowRange();

    TimeLayout m_resolution;
    Field<XStatic> m_start;
    Field<XStatic> m_end;
};

class LayoutSelection : public PrintLayouts {
public:
    bool GetLayoutSelection(PageLayoutPtr& layout, const LayoutRequest& request) override;
};

/// The file dialog for print layouts.
FilePrompt LayoutFilePrompt(FilePrompt::Kind kind, const Text& title);
/// Nothing when cancelled, and for a file that cannot be loaded.
std::optional<Layout> SelectAndLoadLayout();
/// Asks once for each different prompt, and offers `texts` again. False when cancelled.
bool AskLayoutInputTexts(const Layout& layout, QStringList& texts);
