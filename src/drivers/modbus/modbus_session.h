#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/modbus/modbus_history.h"
#include "drivers/modbus/modbus_keep_alive.h"
#include "drivers/modbus/modbus_output_writer.h"
#include "drivers/modbus/modbus_outputs.h"
#include "drivers/modbus/modbus_values.h"

/// One Modbus device while it is in use, with the settings that it had at the
/// start. Measurement thread, once made.
class ModbusSession : public SteppedPoll {
public:
    /// A device with a FIFO gives up to this many samples for one request.
    static constexpr int MaxFifoSamples = 5;

    ModbusSession(int deviceIndex, const ModbusSettings& settings);

    /// For the open device: the FIFO's period, the presets and the coils of the
    /// start list.
    void Begin(int deviceIndex);
    DeviceStatus GetData(const DriverCall& call);
    /// Asks an idle network device for one register now and then, and reconnects
    /// one that is lost.
    void KeepAlive(const DriverCall& call);
    OutputProgress WriteOutputs(const DriverCall& call, DeviceOutputInfo& job);
    void GiveUpHistory() { m_history.Cancel(); }

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    double Pause(const DriverCall&) override;
    void Reconnected(const DriverCall& call) override;
    void ReplyBrokeOff(const DriverCall& call, QByteArrayView received) override;

private:
    /// How the device has refused one block.
    struct Refusal {
        int reportedException = 0; ///< The last one; 0 for none.
        bool isLasting = false;    ///< In the last scan, to the end.
    };

    bool MayAnswerSoon(const DriverCall& call, int exceptionCode);
    void ReportRefusal(const DriverCall& call, int exceptionCode);
    void StoreBlock(DeviceScans& device, const ModbusBlock& block, std::optional<QByteArrayView> data) const;

    const ModbusSettings m_settings;
    const ModbusFraming m_framing;
    const bool m_fifo;
    const bool m_countsTransactions;
    const std::vector<ModbusBlock> m_blocks;
    std::vector<Refusal> m_refusals; ///< For each block.
    std::size_t m_block = 0;         ///< The one that is being asked for.
    std::optional<double> m_busySince;
    ModbusExchange m_exchange;
    std::uint16_t m_transaction = 0;
    int m_samples = 1;
    bool m_coilsDue = false;
    ModbusKeepAlive m_keepAlive;
    ModbusOutputWriter m_writer;
    ModbusHistory m_history;
};
