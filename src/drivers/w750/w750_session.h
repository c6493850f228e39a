#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/modbus/modbus_keep_alive.h"
#include "drivers/modbus/modbus_output_writer.h"
#include "drivers/w750/w750_settings.h"

class W750Conversion;

/// One device while it is in use, with the settings that it had at the start. Measurement thread, once made.
class W750Session : public SteppedPoll {
public:
    W750Session(int deviceIndex, const W750DeviceInfo& settings);

    /// For the open device: sets its modules up. It waits.
    void Begin(int deviceIndex);
    /// The modules may have lost what they were set to, or be others.
    void NoteReconnection();
    DeviceStatus GetData(const DriverCall& call);
    void KeepAlive(const DriverCall& call);
    OutputProgress WriteOutputs(const DriverCall& call, DeviceOutputInfo& job);

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    double Pause(const DriverCall& call) override;
    void Reconnected(const DriverCall&) override { NoteReconnection(); }
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;

private:
    enum class Block {
        ProcessImage,
        Markers,
        AnalogArea,
        DigitalArea,
        CounterArea,
        MathArea,
        PowerArea,
        QornBlock, ///< All values of a controller in one area.
        Selection, ///< Has a power module show other quantities.
        PowerImage ///< The process image after that.
    };

    /// One request of a scan. The parts of a long area follow each other.
    struct Query {
        Block block;
        int start = 0;
        int registers = 0;
        bool isFirst = true;
        bool isLast = true;
        int clamp = 0;
        int phase = 0;
        int half = 0;
    };

    void PlanScan();
    void PlanArea(Block block, int start, int registers, int half = 0);
    void PlanSelections();
    void PlanQornAreas();
    bool IsNeeded(const Query& query) const;
    bool HasItsModules(const DriverCall& call);
    ModbusExchange MakeSelection(const Query& query, std::uint16_t transaction) const;
    void Convert(const Query& query, ScanRecord record);
    void ConvertQornBlock(W750Conversion& conversion) const;

    const std::unique_ptr<W750DeviceInfo> m_settings;
    const ModbusFraming m_framing;
    const bool m_countsTransactions;
    std::vector<Query> m_plan;
    std::size_t m_next = 0;
    ModbusExchange m_exchange;
    std::uint16_t m_transaction = 0;
    QByteArray m_area; ///< What has arrived of the present area.
    bool m_readAgain = false;
    /// Set while a module lacks its setup: when it is tried again, and the pause before that.
    std::optional<double> m_nextSetup;
    double m_setupPause = 0;
    const bool m_listsModules;
    bool m_modulesInDoubt = false;  ///< Nobody has looked at them since an outage.
    bool m_hasOtherModules = false; ///< In the places of those that it had.
    std::vector<W750Scaling> m_scalings;
    ModbusKeepAlive m_keepAlive;
    ModbusOutputWriter m_writer;
};
