#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/wt/wt_setup_items.h"
#include "toolkit/dialogs/x_dialog.h"

#include <array>

/// The editor of a choice of items, for the newer models. GUI thread.
class DialogWT1600Setup : public XDialog {
public:
    static constexpr int IdList = 4049;
    static constexpr int IdSaveAs = 3228;

    /// `path` is where the setup comes from. After `IdOk` the caller stores `setup` under `FilePath`.
    DialogWT1600Setup(WTItemSetupFile& setup, const DriverCall& call, bool readOnly);

    const QString& FilePath() const { return m_path; }

private:
    void SetCaption();
    void OnSaveAs();

    WTItemSetupFile& m_setup;
    const DriverCall& m_call;
    QString m_path;
};

/// The functions of the channels of an older model.
struct WTChannelFunctions {
    static constexpr int ChannelCount = 14;

    struct Row {
        int function = 0; ///< The instrument's code.
        int element = 1;
    };

    static WTChannelFunctions Parse(const QByteArray& data);
    /// The lines with which the instrument takes them.
    QByteArray Lines() const;

    QByteArray head; ///< What stands before them in the file.
    std::array<Row, ChannelCount> rows;
};

/// The editor of these. GUI thread.
class WTSetupDialog : public XDialog {
public:
    static constexpr std::array FunctionIds{3374, 3375, 3376, 3377, 3378, 3379, 3380,
                                            3381, 3382, 3383, 3385, 3386, 3388, 3390};
    static constexpr std::array ElementIds{3629, 3631, 3634, 3637, 3640, 3643, 3645,
                                           3647, 3649, 3651, 3653, 3655, 3657, 3658};
    static constexpr int IdSaveAs = 3228;
    static constexpr int IdSendRanges = 2735;

    WTSetupDialog(WTChannelFunctions& setup, const DriverCall& call, bool readOnly);

private:
    void OnSaveAs();
    void SendRanges();

    WTChannelFunctions& m_setup;
    const DriverCall& m_call;
};

/// Enters both for `DEV_CMD_SETUP_EDIT`.
void RegisterWTDialogs();
