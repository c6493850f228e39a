#pragma once

#include <modbus/modbus.h>

#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <map>
#include <stdexcept>
#include <thread>
#include <vector>

/// Servers of libmodbus, each at a loopback port of its own, one after the other. One thread serves them all, and each
/// takes its time for an answer.
class ModbusPlant {
public:
    using Clock = std::chrono::steady_clock;

    explicit ModbusPlant(int servers, Clock::duration answerTime = {}) : m_answerTime(answerTime)
    {
        while (std::ssize(m_listeners) < servers)
            ListenFrom(m_firstPort + static_cast<int>(m_listeners.size()));
        m_thread = std::jthread([this](const std::stop_token& stop) { Serve(stop); });
    }
    ~ModbusPlant()
    {
        m_thread = {};
        CloseAll();
        modbus_mapping_free(m_objects);
        modbus_free(m_context);
    }
    ModbusPlant(const ModbusPlant&) = delete;
    ModbusPlant& operator=(const ModbusPlant&) = delete;

    int FirstPort() const { return m_firstPort; }

private:
    static constexpr int Registers = 1000;
    static constexpr int HighestPort = 32000; ///< above it, the system gives ports to clients

    /// A port that is taken moves the whole row beyond it.
    void ListenFrom(int port)
    {
        if (port > HighestPort)
            throw std::runtime_error("no row of free ports");
        modbus_t* const context = modbus_new_tcp("127.0.0.1", port);
        const int listener = modbus_tcp_listen(context, 4);
        modbus_free(context);
        if (listener >= 0) {
            m_listeners.push_back({listener, POLLIN, 0});
            return;
        }
        CloseAll();
        m_firstPort = port + 1;
    }

    void CloseAll()
    {
        for (const pollfd& socket : m_listeners)
            close(socket.fd);
        m_listeners.clear();
    }

    void Serve(const std::stop_token& stop)
    {
        const std::size_t listeners = m_listeners.size();
        while (!stop.stop_requested()) {
            constexpr int StopPollMilliseconds = 100;
            poll(m_listeners.data(), m_listeners.size(), m_answerTimes.empty() ? StopPollMilliseconds : 1);
            for (std::size_t index = m_listeners.size(); index-- > 0;) {
                if (index >= listeners ? !IsAnswerDue(m_listeners[index]) : m_listeners[index].revents == 0)
                    continue;
                if (index < listeners)
                    m_listeners.push_back({accept(m_listeners[index].fd, nullptr, nullptr), POLLIN, 0});
                else if (!Answer(m_listeners[index].fd))
                    m_listeners.erase(m_listeners.begin() + static_cast<std::ptrdiff_t>(index));
            }
        }
    }

    bool IsAnswerDue(pollfd& connection)
    {
        const auto now = Clock::now();
        if (connection.revents != 0)
            m_answerTimes.try_emplace(connection.fd, now + m_answerTime);
        const auto time = m_answerTimes.find(connection.fd);
        const bool isDue = time != m_answerTimes.end() && now >= time->second;
        if (isDue)
            m_answerTimes.erase(time);
        return isDue;
    }

    bool Answer(int socket)
    {
        std::uint8_t request[MODBUS_TCP_MAX_ADU_LENGTH];
        modbus_set_socket(m_context, socket);
        const int length = modbus_receive(m_context, request);
        if (length >= 0 && (length == 0 || modbus_reply(m_context, request, length, m_objects) >= 0))
            return true;
        close(socket);
        return false;
    }

    int m_firstPort = 20000;
    std::vector<pollfd> m_listeners; ///< and behind them, while it serves, the connections
    const Clock::duration m_answerTime;
    std::map<int, Clock::time_point> m_answerTimes; ///< of the requests that have come, by socket
    modbus_t* m_context = modbus_new_tcp("127.0.0.1", 0);
    modbus_mapping_t* m_objects = modbus_mapping_new(0, 0, Registers, Registers);
    std::jthread m_thread;
};
