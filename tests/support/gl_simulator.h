#pragma once

// A data logger that takes lines of text, as its command set describes it. It keeps its setup and refuses what it does
// not know. Without Qt, since the stand-in for the USB library uses it too.

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

struct GLChannel {
    std::string name; ///< "CH1"
    std::string type = "VT";
    std::string input = "DC";
    std::string range = "1V";
    std::string scaling = "FUNC OFF;SET +1.0000,-1.0000,\"V\"";
    int raw = 0;
    int rawSize = 2;
};

class GLSimulator {
public:
    std::string model = "GL840";
    std::string temperatureUnit = "CELS";
    int usbId = 0;
    std::string recording = "OFF";
    std::string freeSpace = "50000000000";
    std::vector<GLChannel> channels;

    std::string unanswered;  ///< The query that gets no reply.
    std::string blockHeader; ///< In place of the true one.
    bool locked = false;
    int saved = 0; ///< How often it stored its setup.
    std::string label;
    std::vector<std::string> setup; ///< The commands that changed it.
    std::vector<std::string> refused;
    std::vector<std::string> received;

    /// Gets a line without its end and returns the reply, if it is a query.
    std::string Answer(const std::string& line)
    {
        received.push_back(line);
        if (line == unanswered)
            return {};
        if (line == ":MEAS:OUTP:ONE?")
            return Block();
        const std::string reply = line.ends_with('?') ? Tell(line) : (Obey(line), "");
        return reply.empty() ? reply : reply + "\r\n";
    }

private:
    std::string Refuse(const std::string& line)
    {
        refused.push_back(line);
        return {};
    }

    void Obey(const std::string& line)
    {
        if (line == ":STAT:LOCK ON" || line == ":STAT:LOCK OFF")
            locked = line.ends_with("ON");
        else if (line.starts_with(":LABEL:DATA "))
            label = line.substr(12);
        else if (line == "*SAV")
            ++saved;
        else if (line.starts_with(":AMP:CH") || line.starts_with(":SPAN:CH") || line.starts_with(":SCAL:CH") ||
                 line.starts_with(":CALC:CH"))
            setup.push_back(line);
        else if (line != ":STAT:REM ON" && line != ":LABEL:EXEC" && !line.starts_with(":FILE:CD \"\\SD"))
            Refuse(line);
    }

    std::string Tell(const std::string& query)
    {
        const std::pair<std::string, std::string> replies[] = {
            {"*IDN?", "MAKER," + model + ",0,Ver1.00"},
            {":IF:ID?", ":IF:ID " + std::to_string(usbId)},
            {":IF:MAC?", ":IF:MAC \"00:11:22:33:44:5" + std::to_string(usbId) + '"'},
            {":OPT:TUNIT?", ":OPT:TUNIT " + temperatureUnit},
            {":INFO:OPT?", ":INFO:OPT NONE"},
            {":INFO:CH?", ":INFO:CH " + std::to_string(channels.size())},
            {":INFO:GS?", ":INFO:GS 0"},
            {":INFO:WL?", ":INFO:WL 0"},
            {":DATA:RECORD?", ":DATA:RECORD " + recording},
            {":DATA:CAPT?", ":DATA:CAPT \"\\SD2\\\""},
            {":FILE:SPACE?", ":FILE:SPACE " + freeSpace},
        };
        for (const auto& [known, reply] : replies) {
            if (query == known)
                return reply;
        }
        for (const GLChannel& channel : channels) {
            if (query.find(':' + channel.name + ':') != std::string::npos ||
                query.find(':' + channel.name + '?') != std::string::npos)
                return TellChannel(query, channel);
        }
        return Refuse(query);
    }

    std::string TellChannel(const std::string& query, const GLChannel& channel)
    {
        const std::string amplifier = ":AMP:" + channel.name;
        const std::pair<std::string, std::string> replies[] = {
            {amplifier + ":TYPE?", amplifier + ":TYP " + channel.type},
            {amplifier + ":INPUT?", amplifier + ":INP " + channel.input},
            {amplifier + ":RANGE?", amplifier + ":RANG " + channel.range},
            {amplifier + ":TEMPR?", amplifier + ":TEMPR " + channel.range},
            {amplifier + '?', amplifier + ":INP " + channel.input + ";RANG " + channel.range + ";FILT OFF"},
            {":SPAN:" + channel.name + '?', ":SPAN:" + channel.name + " +1.0,-1.0"},
            {":SCAL:" + channel.name + '?', ":SCAL:" + channel.name + ':' + channel.scaling},
            {":CALC:" + channel.name + '?', ":CALC:" + channel.name + " OFF"},
        };
        for (const auto& [known, reply] : replies) {
            if (query == known)
                return reply;
        }
        return Refuse(query);
    }

    std::string Block() const
    {
        std::string data;
        for (const GLChannel& channel : channels) {
            const bool isOff = channel.input == "OFF";
            for (int byte = isOff ? 0 : channel.rawSize; byte-- > 0;)
                data += static_cast<char>(static_cast<std::uint32_t>(channel.raw) >> (8 * byte));
        }
        char header[16];
        std::snprintf(header, sizeof header, "#6%06d", static_cast<int>(data.size()));
        return (blockHeader.empty() ? header : blockHeader) + data;
    }
};
