#pragma once

#include "support/instrument_threads.h"
#include "support/peers.h"

#include <modbus/modbus.h>

#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// libmodbus as unit 1, with a thousand objects of each kind, on a loopback port or on the far end of a pty.
class ModbusServer {
public:
    static constexpr int Objects = 1000;

    ModbusServer() { Start(); }
    explicit ModbusServer(int ptyDescriptor) : m_context(modbus_new_rtu("unused", 9600, 'N', 8, 1))
    {
        modbus_set_slave(m_context, 1);
        m_thread = StartInstrument([=, this](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                if (WaitForInput({&ptyDescriptor, 1}, Glance) && !Answer(ptyDescriptor))
                    std::this_thread::sleep_for(Glance);
            }
        });
    }
    ~ModbusServer()
    {
        Stop();
        modbus_mapping_free(m_objects);
    }

    /// On the same port as before.
    void Start()
    {
        m_context = modbus_new_tcp("127.0.0.1", m_port);
        const int listener = modbus_tcp_listen(m_context, 8);
        m_thread = StartInstrument([=, this](const std::stop_token& stop) { Listen(stop, listener); });
    }

    void Stop()
    {
        m_thread = {};
        modbus_free(std::exchange(m_context, nullptr));
    }

    int Port() const { return m_port; }

    /// For a device that uses more than the first thousand registers.
    void UseAllRegisters()
    {
        const std::scoped_lock lock(m_lock);
        modbus_mapping_free(std::exchange(m_objects, modbus_mapping_new(Objects, Objects, 0x10000, 0x10000)));
    }

    /// Reads or changes the objects between two requests.
    auto With(auto action)
    {
        const std::scoped_lock lock(m_lock);
        return action(*m_objects);
    }

    /// For an instrument that changes its objects by itself.
    void AfterEachReply(std::function<void(modbus_mapping_t&)> action)
    {
        const std::scoped_lock lock(m_lock);
        m_afterReply = std::move(action);
    }

    void SetHolding(int address, const std::vector<std::uint16_t>& values)
    {
        With([&](modbus_mapping_t& objects) { std::ranges::copy(values, objects.tab_registers + address); });
    }

    std::vector<std::uint16_t> Holding(int address, int count)
    {
        return With([&](modbus_mapping_t& objects) {
            return std::vector(objects.tab_registers + address, objects.tab_registers + address + count);
        });
    }

    bool Coil(int address)
    {
        return With([&](modbus_mapping_t& objects) { return objects.tab_bits[address] != 0; });
    }

    /// Every write since the last call, by the address from 0: "C4=1" for a coil, "R0=44" for a register.
    std::vector<std::string> TakeWrites()
    {
        const std::scoped_lock lock(m_lock);
        return std::exchange(m_writes, {});
    }

private:
    static constexpr std::chrono::milliseconds Glance{1};

    void LogWrites(const std::uint8_t* request)
    {
        enum : std::uint8_t {
            Coil = 5,
            Register = 6,
            Coils = 15,
            Registers = 16
        };
        const auto word = [request](int offset) { return request[offset] << 8 | request[offset + 1]; };
        const int address = word(1);
        const auto log = [&](char kind, int number, int value) {
            m_writes.push_back(kind + std::to_string(address + number) + '=' + std::to_string(value));
        };
        if (request[0] == Coil || request[0] == Register)
            log(request[0] == Coil ? 'C' : 'R', 0, request[0] == Coil ? word(3) != 0 : word(3));
        for (int number = 0; (request[0] == Coils || request[0] == Registers) && number < word(3); ++number) {
            if (request[0] == Coils)
                log('C', number, request[6 + number / 8] >> number % 8 & 1);
            else
                log('R', number, word(6 + 2 * number));
        }
    }

    bool Answer(int descriptor)
    {
        std::uint8_t request[MODBUS_MAX_ADU_LENGTH];
        modbus_set_socket(m_context, descriptor);
        const int length = modbus_receive(m_context, request);
        const std::scoped_lock lock(m_lock);
        if (length > 0)
            LogWrites(request + modbus_get_header_length(m_context));
        const bool answered = length == 0 || (length > 0 && modbus_reply(m_context, request, length, m_objects) >= 0);
        if (length > 0 && m_afterReply)
            m_afterReply(*m_objects);
        return answered;
    }

    void Listen(const std::stop_token& stop, int listener)
    {
        std::vector<int> descriptors{listener};
        while (!stop.stop_requested()) {
            if (!WaitForInput(descriptors, Glance))
                continue;
            std::erase_if(descriptors, [=, this](int client) {
                return client != listener && HasInput(client) && !Answer(client) && close(client) == 0;
            });
            if (HasInput(listener))
                descriptors.push_back(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
        }
        std::ranges::for_each(descriptors, close);
    }

    modbus_t* m_context = nullptr;
    modbus_mapping_t* m_objects = modbus_mapping_new(Objects, Objects, Objects, Objects);
    const int m_port = FreePort();
    std::mutex m_lock;
    std::function<void(modbus_mapping_t&)> m_afterReply;
    std::vector<std::string> m_writes;
    std::jthread m_thread;
};
