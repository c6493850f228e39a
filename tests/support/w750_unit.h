#pragma once

#include "support/modbus_server.h"

#include <QByteArray>

/// A W750 coupler or controller, on a loopback port or on the far end of a pty. With `StartQorn` it answers the
/// commands of that program.
class W750Unit {
public:
    static constexpr int Idle = 0xFFFF;
    static constexpr int PlainCommands = 0x3800;
    static constexpr int QornCommands = 20000;

    explicit W750Unit(int ptyDescriptor = -1)
    {
        if (ptyDescriptor >= 0)
            server = std::make_unique<ModbusServer>(ptyDescriptor);
        else
            server = std::make_unique<ModbusServer>();
        server->UseAllRegisters();
        SetInputs(0x1031, {0x0030, 0xDE01, 0x02AB});
        server->AfterEachReply([this](modbus_mapping_t& objects) {
            if (m_commandRegister != 0 && objects.tab_registers[m_commandRegister] != Idle)
                TakeCommand(objects);
            if (m_play)
                m_play(objects);
        });
    }

    /// The coupler's number, and its modules as it lists them.
    void SetModules(int code, std::vector<std::uint16_t> identifiers)
    {
        SetInputs(0x2010, {0, 0, static_cast<std::uint16_t>(code), 0, 0});
        identifiers.insert(identifiers.begin(), static_cast<std::uint16_t>(code));
        identifiers.push_back(0);
        SetInputs(0x2030, identifiers);
    }

    void SetInputs(int address, const std::vector<std::uint16_t>& values)
    {
        server->With(
            [&](modbus_mapping_t& objects) { std::ranges::copy(values, objects.tab_input_registers + address); });
    }
    /// Two registers each, the low word first.
    void SetFloats(int address, const std::vector<float>& values)
    {
        for (const float value : values) {
            std::uint32_t bits = 0;
            memcpy(&bits, &value, sizeof bits);
            SetInputs(address, {static_cast<std::uint16_t>(bits), static_cast<std::uint16_t>(bits >> 16)});
            address += 2;
        }
    }

    /// Gets the bytes of a command and returns the answer with its status byte, which is 0 for "done".
    using Responder = std::function<QByteArray(const QByteArray& command)>;
    void StartQorn(int commandRegister, Responder responder)
    {
        m_responder = std::move(responder);
        server->SetHolding(commandRegister, {Idle});
        m_commandRegister = commandRegister;
    }

    /// For modules that do something by themselves: called between two requests.
    void Play(std::function<void(modbus_mapping_t&)> play)
    {
        server->With([&](modbus_mapping_t&) { m_play = std::move(play); });
    }

    std::unique_ptr<ModbusServer> server;

private:
    void TakeCommand(modbus_mapping_t& objects)
    {
        constexpr int LongestCommand = 200;
        QByteArray command;
        for (int i = 0; i < LongestCommand; ++i) {
            const std::uint16_t word = objects.tab_registers[m_commandRegister + i];
            command.append(static_cast<char>(word >> 8)).append(static_cast<char>(word));
        }
        objects.tab_registers[m_commandRegister] = Idle;
        const bool isConfirmation = command[0] == 0 || command[0] == 7;
        const QByteArray answer = isConfirmation ? QByteArray("\x01\x00", 2) : m_responder(command);
        for (int i = 0; i < answer.size(); i += 2)
            objects.tab_input_registers[m_commandRegister + i / 2] =
                static_cast<std::uint16_t>(static_cast<std::uint8_t>(answer[i]) << 8 |
                                           static_cast<std::uint8_t>(answer.size() > i + 1 ? answer[i + 1] : 0));
    }

    std::atomic<int> m_commandRegister = 0;
    Responder m_responder;
    std::function<void(modbus_mapping_t&)> m_play;
};
