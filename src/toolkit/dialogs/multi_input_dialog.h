#pragma once

#include "toolkit/dialogs/x_dialog.h"

#include <vector>

struct XMultiInputInfo {
    QString label;
    QString value;
    /// 0 for no limit.
    int maximumLength = 0;
};

/// Asks for up to 30 named texts at once; further entries are left as they are.
class XMultiInputDialog : public XDialog {
public:
    explicit XMultiInputDialog(QWidget* parent = nullptr);

    /// Filled before the dialog first shows, and not resized afterwards.
    std::vector<XMultiInputInfo> entries;

protected:
    void OnInitDialog() override;
};
