#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

struct BatchFileInfo;
struct BatchInfo;
struct Channel;
class CProject;
class QPainter;
class QWidget;

/// A value that the library wants on an output of a device.
struct PluginOutputValue {
    int device = 0;
    int outputNumber = 0;
    int rawWord = 0;
    double value = 0;
};

/// One input field of a batch.
struct PluginBatchField {
    QString caption;
    QString text;
    bool used = false;
    bool mustBeFilled = false;
};

/// What the library makes of a button of the cursor operations.
struct PluginCursorButton {
    int handling = 0;
    QString caption;
};

struct PluginProfile {
    std::vector<float> points;
    int divisions = 0; ///< of the x axis
};

enum class TemplateFlag : unsigned {
    Choice = 0x200,
    BatchFile = 0x400,      ///< the project inside it
    NoEmptyProject = 0x800, ///< among the choices
    ProjectFile = 0x4000,
};

/// What a new project is to copy. Without any flag the user chooses; with none that names a source it stays empty.
struct PluginTemplate {
    Flags<TemplateFlag> flags = {};
    QString file = {};
};

enum class NewProjectWish : unsigned {
    AskForName = 0x10000,
    Keep = 0x40000, ///< no configuration window
};

/// The optional entry points of the user's custom library, named as it exports them. Each default is what happens
/// when the library lacks that entry point. The serving side builds the arguments from the project and carries out
/// what the library asks for in return. A hook runs on the thread of its event.
class PluginHooks {
public:
    virtual ~PluginHooks() = default;

    // The application. GUI thread.

    virtual void ZELKLogin(const QString& /*userName*/, const QString& /*userId*/) {}
    virtual void Template(int /*parameter*/) {}
    /// For the status bar.
    virtual std::optional<QString> IndicatorText() { return std::nullopt; }
    virtual void CTStart() {}
    virtual bool CTStartEnable() { return false; }
    virtual QStringList AppendExtrasMenu() { return {}; }
    virtual void ExtrasMenuItem(CProject* /*active*/, int /*item*/) {}
    virtual bool DLLExtrasEnableMenuItem(CProject* /*active*/, int /*item*/) { return true; }

    // The life of a project. Where the result is a bool, false vetoes.

    /// Nothing vetoes.
    virtual std::optional<PluginTemplate> NewProject(std::optional<int> /*batchUnit*/) { return PluginTemplate(); }
    virtual std::optional<Flags<NewProjectWish>> NewProjectCreated(CProject&) { return Flags<NewProjectWish>(); }
    /// True when the library has set the project's path.
    virtual bool DefineProjectName(CProject&) { return false; }
    virtual void ProjectLoaded(CProject&) {}
    virtual bool CheckProjectConfiguration(CProject&) { return true; }
    virtual void ProjectConfigurationChanged(CProject&) {}
    virtual bool PrepareMeasurement(CProject&) { return true; }
    virtual void ProjectStarted(CProject&) {}
    virtual void ProjectStopped(CProject&) {}
    /// Another name part for the data file than the proposed one.
    virtual std::optional<QString> OnlineRecordName(const CProject&, const QString& /*proposed*/)
    {
        return std::nullopt;
    }
    /// True when the project should build its data file name again.
    virtual bool AutoFileCreated(CProject&, const QString& /*newFile*/, const QString& /*oldFile*/) { return false; }
    /// A dynamic alarm file was made.
    virtual void DAFCreated(CProject&) {}
    virtual void AddEvent(CProject&, const QString& /*text*/, TimeValue, const QString& /*userName*/,
                          const QString& /*userId*/)
    {
    }

    // The configuration window. GUI thread.
    /// Of the library's button 0 or 1; empty for none.
    virtual QString PC_AddCustomButtons(CProject&, int /*button*/) { return {}; }
    /// `marks` has an entry for each channel, 1 for a marked one.
    virtual void PC_CustomFunction(CProject&, int /*button*/, std::span<const int> /*marks*/) {}
    virtual void PC_ChannelAdded(CProject&, int /*firstNumber*/, int /*count*/) {}

    // The scan. Measurement thread; the value hook also wherever recorded scans are read back.

    virtual bool DLLAllowScan(CProject&) { return true; }
    virtual void DLLDeviceInputData(int /*device*/) {}
    virtual std::vector<PluginOutputValue> DLLDeviceOutputData(int /*device*/) { return {}; }
    /// Another time for the scan than the program's own.
    virtual std::optional<TimeValue> DLLGetDataTime(CProject&) { return std::nullopt; }
    /// Ask once per scan, and skip the call for each channel when there is no hook.
    virtual bool HasValueHook() { return false; }
    virtual void DLLModifyChannelRawData(CProject&, int /*channelNumber*/, double& /*rawValue*/) {}
    /// `values` is the scan's record of a status byte and a float for each channel.
    virtual void ScanComplete(CProject&, TimeValue /*scanTime*/, int /*blockFlags*/, std::span<std::byte> /*values*/) {}
    virtual bool HasChannelAlarmHook() { return false; }
    /// For every level, counted from 0, in every alarm pass.
    virtual void ChannelAlarm(CProject&, const Channel&, int /*level*/) {}
    /// The value of a channel's alarm-state output, in place of the mask of its active levels.
    virtual std::optional<int> DLLSetAlarmMask(CProject&, const Channel&) { return std::nullopt; }

    // Batches.

    /// Further files to pack into the project's batch file.
    virtual QStringList MakeBatchFile(CProject&) { return {}; }
    virtual void ModifyBatchFileInfo(CProject&, BatchFileInfo&, const QString& /*databasePath*/) {}
    /// Another folder for a batch project's files.
    virtual std::optional<QString> DLLSetAFDBDirectory(const QString& /*folder*/) { return std::nullopt; }
    virtual void DLLOpenBatchDatabase(const QString& /*path*/) {}
    /// When a batch file is begun. True when the library has changed the batch's texts.
    virtual bool InitBatchDirectory(CProject&, BatchInfo&) { return false; }
    /// Before a batch's fields are used. True when the library has changed them or the number.
    virtual bool ModifyBatchInfo(CProject&, int& /*batchNumber*/, std::span<PluginBatchField>) { return false; }
    /// The configuration of a session's unit is applied to its project.
    virtual void BatchConfigSetA(CProject&, int /*batchNumber*/) {}
    virtual void ConfigBatch(CProject&, std::span<const int, 2> /*numbers*/) {}
    virtual void DLLNewAutoBatch(CProject&, std::span<int, 3> /*numbers*/) {}
    virtual void DLLSessionStatus(const QStringList& /*statusTexts*/) {}
    /// Further items for the context menu of the batch database.
    virtual QStringList BDVAppendBatchMenu(const QString& /*text*/, int /*number*/) { return {}; }
    virtual void BDVMenuItem(CProject*, const QStringList& /*texts*/, int /*item*/) {}

    // Windows, scripts and remote monitoring.

    /// Before a data file is shown; the library's verdict.
    virtual std::optional<int> DLLCheckDataFile(CProject&, const QString& /*file*/) { return std::nullopt; }
    virtual QString DLLScriptCommand(CProject*, const QString& command) { return command; }
    virtual void ClientMonitoringStarted(CProject&) {}
    virtual void ClientMonitoringStopped(CProject&) {}
    /// A text to send along with the project's data. Server thread.
    virtual std::optional<QByteArray> DataToClient(CProject&) { return std::nullopt; }
    virtual void DataFromServer(CProject&, const QByteArray& /*text*/, int /*number*/) {}
    /// A text that the external control server has received; true when handled. That server's thread.
    virtual bool DLLECS(const QByteArray& /*text*/, int /*number*/) { return false; }
    /// The library's own lines for a text export, to follow the channel header.
    virtual QByteArray DLLExport(CProject&) { return {}; }
    /// A script's input dialog has applied its dependencies.
    virtual void DLLUniversalInput(QWidget* /*dialog*/, std::span<const int> /*items*/) {}

    // Charts and images. GUI thread.

    virtual std::optional<PluginCursorButton> DLLGetCursorButtonHandling(CProject&, int /*button*/)
    {
        return std::nullopt;
    }
    virtual void DLLCursorButton(CProject&, int /*button*/, TimeValue /*firstCursor*/, TimeValue /*secondCursor*/) {}
    /// For each item of a profile or a resource analysis that is drawn.
    virtual void DLLDraw(QPainter&, int /*kind*/, std::span<const int> /*chartNumbers*/, bool /*printing*/) {}
    virtual void DLLDrawOptions(std::span<int, 3> /*options*/) {}
    /// Another command text for the thermal view.
    virtual std::optional<QString> DLLTVDrawCmd(std::span<const int, 3> /*numbers*/) { return std::nullopt; }
    /// Another profile in place of the samples along a line.
    virtual std::optional<PluginProfile> DLLGetTVPInfo(CProject*, std::span<const float> /*samples*/) { return {}; }

    // The life of the libraries. GUI thread.
    /// Loads the plug-in and the function libraries, and calls the functions configured for the start.
    virtual void LoadLibraries() {}
    /// After the list of function libraries was changed in the settings.
    virtual void ReloadFunctionLibraries() {}
    /// Calls the functions configured for the end, and frees the libraries.
    virtual void FreeLibraries() {}
};
