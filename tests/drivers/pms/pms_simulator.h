#pragma once

#include "support/modbus_server.h"

#include <bit>
#include <deque>
#include <optional>

/// A particle counter with two channels and its queue of samples. A sample's flow is its number, and its counts are ten
/// and a hundred thousand times that.
class PMSSimulator {
public:
    static constexpr int Unit = 1;
    static constexpr int Run = 0;
    static constexpr int Release = 1;
    static constexpr int Clear = 2;

    /// On a loopback port, or on the far end of a pty.
    explicit PMSSimulator(std::optional<int> ptyDescriptor = {})
    {
        ptyDescriptor ? server.emplace(*ptyDescriptor) : server.emplace();
        server->With([](modbus_mapping_t& objects) {
            objects.tab_bits[Release] = 1;
            objects.tab_input_registers[14] = 2;
            const char text[] = "LASAIR 12345    ";
            for (int word = 0; word < 8; ++word)
                objects.tab_input_registers[203 + word] =
                    static_cast<std::uint16_t>(text[2 * word] << 8 | text[2 * word + 1]);
        });
        server->AfterEachReply([this](modbus_mapping_t& objects) { Obey(objects); });
    }

    ~PMSSimulator() { server.reset(); }

    /// At that time of the program, which counts from five hours earlier.
    void Add(double clock, int number, int state = 1)
    {
        server->With([&](modbus_mapping_t& objects) {
            m_queue.push_back(Registers(static_cast<std::uint32_t>(clock - 5 * 3600), number, state));
            Show(objects);
        });
    }

    static std::vector<std::uint16_t> Registers(std::uint32_t seconds, int number, int state)
    {
        std::vector<std::uint16_t> words(21);
        const auto put = [&words](int at, std::uint32_t value) {
            words[at] = static_cast<std::uint16_t>(value >> 16);
            words[at + 1] = static_cast<std::uint16_t>(value);
        };
        words[0] = 17;
        words[1] = 18;
        words[2] = static_cast<std::uint16_t>(state);
        put(4, seconds);
        words[8] = 19;
        words[9] = 20;
        put(10, std::bit_cast<std::uint32_t>(static_cast<float>(number)));
        put(12, std::bit_cast<std::uint32_t>(0.5f));
        put(17, static_cast<std::uint32_t>(number) * 10);
        put(19, static_cast<std::uint32_t>(number) * 100'000);
        return words;
    }

    int Queued()
    {
        return server->With([this](modbus_mapping_t&) { return static_cast<int>(m_queue.size()); });
    }

    /// Refuses to show a sample after so many have been released.
    int failsAfter = -1;
    /// Takes the release, and keeps the sample.
    bool isStuck = false;
    std::optional<ModbusServer> server;

private:
    void Obey(modbus_mapping_t& objects)
    {
        if (!std::exchange(objects.tab_bits[Release], 1) && !isStuck && !m_queue.empty()) {
            m_queue.pop_front();
            if (--failsAfter == 0)
                objects.nb_input_registers = 100;
        }
        if (std::exchange(objects.tab_bits[Clear], 0))
            m_queue.clear();
        Show(objects);
    }

    void Show(modbus_mapping_t& objects)
    {
        if (!m_queue.empty())
            std::ranges::copy(m_queue.front(), objects.tab_input_registers + 211);
        objects.tab_input_registers[214] = static_cast<std::uint16_t>(m_queue.size());
    }

    std::deque<std::vector<std::uint16_t>> m_queue;
};
