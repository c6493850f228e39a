#pragma once

#include "features/consumption/definitions.h"

// Consumption analyses and reports between a client that edits them and the server that has them. GUI thread.

class PayloadReader;
class ZClient;

class ConsumptionLink final : public RemoteConsumption {
public:
    explicit ConsumptionLink(ZClient& client) : m_client(client) {}

    RemoteAnswer ZClientSetResourceAnalysis(CProject& view, const QString& name,
                                            const ResourceAnalysisInfo& analysis) override;
    RemoteAnswer ZClientSetResourceReport(CProject& view, const QString& name, const RAReportInfo& report) override;
    RemoteAnswer FetchCostFile(CProject& view, const QString& localFile, bool reserve) override;
    bool SendCostFile(CProject& view, const QString& localFile) override;
    void ReleaseCostFile(CProject& view) override;

private:
    ZClient& m_client;
};

// The server's side. False when the definition is in use; a faulty one throws `BadPayload`.
bool TakeAnalysis(CProject& project, PayloadReader reader);
bool TakeReport(CProject& project, PayloadReader reader);
