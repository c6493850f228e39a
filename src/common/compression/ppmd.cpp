#include "common/compression/ppmd.h"

#include "common/compression/ppmd_model.h"

#include <exception>

namespace {

constexpr int MaxMebibytes = 256;
constexpr std::uint32_t Mebibyte = 1 << 20;
constexpr qsizetype OutputBlockSize = 1 << 16;
constexpr int CodeBytes = 4;

/// Leaves the depths of the model when the stream cannot go on.
struct StreamFailure : std::exception {};

/// The input and the output, byte by byte.
class Streams {
public:
    Streams(const PpmdSource& source, const PpmdSink& sink) : m_source(source), m_sink(sink) {}

    int Get()
    {
        if (m_position == m_input.size()) {
            const auto block = m_source();
            if (!block)
                throw StreamFailure();
            m_input = *block;
            m_position = 0;
            m_statistics.bytesRead += m_input.size();
        }
        return m_input.isEmpty() ? PpmdModel::EndOfData : static_cast<std::uint8_t>(m_input.at(m_position++));
    }

    void Put(std::uint32_t byte)
    {
        m_output.append(static_cast<char>(byte));
        if (m_output.size() == OutputBlockSize)
            Flush();
    }

    PpmdStatistics Flush()
    {
        if (!m_sink(m_output))
            throw StreamFailure();
        m_statistics.bytesWritten += m_output.size();
        m_output.resize(0);
        return m_statistics;
    }

private:
    const PpmdSource& m_source;
    const PpmdSink& m_sink;
    QByteArray m_input;
    qsizetype m_position = 0;
    QByteArray m_output;
    PpmdStatistics m_statistics;
};

class RangeCoder : public PpmdCoder {
public:
    explicit RangeCoder(Streams& streams) : m_streams(streams) {}

    void Narrow(std::uint32_t start, std::uint32_t size) final
    {
        constexpr std::uint32_t TopByte = 1 << 24;
        constexpr std::uint32_t SmallestRange = 1 << 15;
        m_low += start * m_range;
        m_range *= size;
        for (;; m_low <<= 8, m_range <<= 8) {
            if ((m_low ^ (m_low + m_range)) >= TopByte) {
                if (m_range >= SmallestRange)
                    return;
                // Giving up the part beyond the boundary is what spares the carry.
                m_range = -m_low & (SmallestRange - 1);
            }
            if (m_range == 0)
                throw StreamFailure();
            Shift();
        }
    }

protected:
    void DivideRange(std::uint32_t total)
    {
        if (total > m_range)
            throw StreamFailure();
        m_range /= total;
    }

    /// The top byte of the range is settled.
    virtual void Shift() = 0;

    Streams& m_streams;
    std::uint32_t m_low = 0;
    std::uint32_t m_range = UINT32_MAX;
};

class Encoder : public RangeCoder {
public:
    using RangeCoder::RangeCoder;

    void Run(PpmdModel& model)
    {
        do
            m_symbol = m_streams.Get();
        while (model.Code(*this) != PpmdModel::EndOfData);
        for (int count = 0; count < CodeBytes; ++count, m_low <<= 8)
            Shift();
    }

private:
    Target Divide(std::uint32_t total) override
    {
        DivideRange(total);
        return {.symbol = m_symbol};
    }

    void Shift() override { m_streams.Put(m_low >> 24); }

    int m_symbol = 0;
};

class Decoder : public RangeCoder {
public:
    using RangeCoder::RangeCoder;

    void Run(PpmdModel& model)
    {
        for (int count = 0; count < CodeBytes; ++count)
            Shift();
        for (int symbol = model.Code(*this); symbol != PpmdModel::EndOfData; symbol = model.Code(*this))
            m_streams.Put(symbol);
    }

private:
    Target Divide(std::uint32_t total) override
    {
        DivideRange(total);
        const std::uint32_t count = (m_code - m_low) / m_range;
        if (count >= total)
            throw StreamFailure();
        return {.count = count};
    }

    void Shift() override
    {
        const int byte = m_streams.Get();
        if (byte == PpmdModel::EndOfData)
            throw StreamFailure();
        m_code = m_code << 8 | byte;
    }

    std::uint32_t m_code = 0;
};

template <typename Coder>
std::optional<PpmdStatistics> Run(const PpmdSource& source, const PpmdSink& sink, PpmdParameters parameters)
{
    if (parameters.order < PpmdModel::MinOrder || parameters.order > PpmdModel::MaxOrder ||
        parameters.memoryMebibytes < 1 || parameters.memoryMebibytes > MaxMebibytes)
        return std::nullopt;

    try {
        PpmdModel model(parameters.order, parameters.memoryMebibytes * Mebibyte);
        Streams streams(source, sink);
        Coder(streams).Run(model);
        PpmdStatistics statistics = streams.Flush();
        statistics.memoryUsed = model.UsedBytes();
        return statistics;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

} // namespace

std::optional<PpmdStatistics> PpmdEncode(const PpmdSource& source, const PpmdSink& sink, PpmdParameters parameters)
{
    return Run<Encoder>(source, sink, parameters);
}

std::optional<PpmdStatistics> PpmdDecode(const PpmdSource& source, const PpmdSink& sink, PpmdParameters parameters)
{
    return Run<Decoder>(source, sink, parameters);
}
