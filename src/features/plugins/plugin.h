#pragma once

#include "common/connector.h"
#include "engine/hooks/plugin_hooks.h"
#include "features/plugins/function_libraries.h"
#include "features/plugins/plugin_devices.h"

/// Hands the program's events to the user's libraries while it lives. custom_library.h says what each entry gets.
class Plugin final : public PluginHooks {
public:
    void ZELKLogin(const QString& userName, const QString& userId) override;
    void Template(int parameter) override;
    std::optional<QString> IndicatorText() override;
    void CTStart() override;
    bool CTStartEnable() override;
    QStringList AppendExtrasMenu() override;
    void ExtrasMenuItem(CProject* active, int item) override;
    bool DLLExtrasEnableMenuItem(CProject* active, int item) override;
    std::optional<PluginTemplate> NewProject(std::optional<int> batchUnit) override;
    std::optional<Flags<NewProjectWish>> NewProjectCreated(CProject&) override;
    bool DefineProjectName(CProject&) override;
    void ProjectLoaded(CProject&) override;
    bool CheckProjectConfiguration(CProject&) override;
    void ProjectConfigurationChanged(CProject&) override;
    bool PrepareMeasurement(CProject&) override;
    void ProjectStarted(CProject&) override;
    void ProjectStopped(CProject&) override;
    std::optional<QString> OnlineRecordName(const CProject&, const QString& proposed) override;
    bool AutoFileCreated(CProject&, const QString& newFile, const QString& oldFile) override;
    void DAFCreated(CProject&) override;
    void AddEvent(CProject&, const QString& text, TimeValue, const QString& userName, const QString& userId) override;
    QString PC_AddCustomButtons(CProject&, int button) override;
    void PC_CustomFunction(CProject&, int button, std::span<const int> marks) override;
    void PC_ChannelAdded(CProject&, int firstNumber, int count) override;
    bool DLLAllowScan(CProject&) override;
    void DLLDeviceInputData(int device) override;
    std::vector<PluginOutputValue> DLLDeviceOutputData(int device) override;
    std::optional<TimeValue> DLLGetDataTime(CProject&) override;
    bool HasValueHook() override;
    void DLLModifyChannelRawData(CProject&, int channelNumber, double& rawValue) override;
    void ScanComplete(CProject&, TimeValue scanTime, int blockFlags, std::span<std::byte> values) override;
    bool HasChannelAlarmHook() override;
    void ChannelAlarm(CProject&, const Channel&, int level) override;
    std::optional<int> DLLSetAlarmMask(CProject&, const Channel&) override;
    QStringList MakeBatchFile(CProject&) override;
    void ModifyBatchFileInfo(CProject&, BatchFileInfo&, const QString& databasePath) override;
    std::optional<QString> DLLSetAFDBDirectory(const QString& folder) override;
    void DLLOpenBatchDatabase(const QString& path) override;
    bool InitBatchDirectory(CProject&, BatchInfo&) override;
    bool ModifyBatchInfo(CProject&, int& batchNumber, std::span<PluginBatchField>) override;
    void BatchConfigSetA(CProject&, int batchNumber) override;
    void ConfigBatch(CProject&, std::span<const int, 2> numbers) override;
    void DLLNewAutoBatch(CProject&, std::span<int, 3> numbers) override;
    void DLLSessionStatus(const QStringList& statusTexts) override;
    QStringList BDVAppendBatchMenu(const QString& text, int number) override;
    void BDVMenuItem(CProject*, const QStringList& texts, int item) override;
    std::optional<int> DLLCheckDataFile(CProject&, const QString& file) override;
    QString DLLScriptCommand(CProject*, const QString& command) override;
    void ClientMonitoringStarted(CProject&) override;
    void ClientMonitoringStopped(CProject&) override;
    std::optional<QByteArray> DataToClient(CProject&) override;
    void DataFromServer(CProject&, const QByteArray& text, int number) override;
    bool DLLECS(const QByteArray& text, int number) override;
    QByteArray DLLExport(CProject&) override;
    void DLLUniversalInput(QWidget* dialog, std::span<const int> items) override;
    std::optional<PluginCursorButton> DLLGetCursorButtonHandling(CProject&, int button) override;
    void DLLCursorButton(CProject&, int button, TimeValue firstCursor, TimeValue secondCursor) override;
    void DLLDraw(QPainter&, int kind, std::span<const int> chartNumbers, bool printing) override;
    void DLLDrawOptions(std::span<int, 3> options) override;
    std::optional<QString> DLLTVDrawCmd(std::span<const int, 3> numbers) override;
    std::optional<PluginProfile> DLLGetTVPInfo(CProject*, std::span<const float> samples) override;
    void LoadLibraries() override;
    void ReloadFunctionLibraries() override;
    void FreeLibraries() override;

private:
    using Text = PluginText;

    PluginLibrary m_library;
    FunctionLibraries m_functions;
    PluginDevices m_devices{m_library};
    Connection<PluginHooks> m_connection{*this};
};
