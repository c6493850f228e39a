#pragma once

// A strict reader of batch files, written from docs/file-formats.md. It must share no code with the program.

#include "support/data_file_decoder.h"

#include <QtEndian>

#include <map>

struct DecodedBatchFile {
    QByteArray header;
    std::map<std::string, QByteArray> members; ///< those that are present
    std::string fault;                         ///< empty when every byte is accounted for

    quint32 Word(int field) const { return qFromLittleEndian<quint32>(header.constData() + field); }
};

inline DecodedBatchFile DecodeBatchFile(const QByteArray& bytes)
{
    DecodedBatchFile file{bytes.left(7016), {}, {}};
    const auto fail = [&file](const std::string& fault) {
        file.fault = fault;
        return file;
    };
    if (file.header.size() != 7016 || !bytes.startsWith(QByteArray("ZELKBATCH", 10)))
        return fail("no mark");
    if (DataFileDecoder::Crc(bytes.left(7014)) != bytes.mid(7014, 2))
        return fail("wrong CRC");

    std::vector<std::tuple<std::string, int, int>> order{
        {"alarms", 28, 32},      {"log", 20, 24},          {"events", 84, 88},       {"functions", 36, 40},
        {"polynomials", 44, 48}, {"print layout", 68, 72}, {"window layout", 76, 80}};
    for (int index = 0; index < 5; ++index)
        order.emplace_back("plug-in " + std::to_string(index), 6773 + 4 * index, 6893 + 4 * index);
    order.emplace_back("references", 6885, 7005);
    for (int index = 0; index < 5; ++index)
        order.emplace_back("images " + std::to_string(index), 6333 + 4 * index, 6453 + 4 * index);
    order.insert(order.end(), {{"project", 52, 2022}, {"record", 12, 16}, {"index", 2014, 2018}, {"data", 60, 64}});

    qsizetype at = 7016;
    for (const auto& [name, offsetField, sizeField] : order) {
        const quint32 offset = file.Word(offsetField);
        const quint32 size = file.Word(sizeField);
        if ((offset == 0 || offset == 0xFFFFFFFF) && size == 0)
            continue;
        if (offset != at)
            return fail(name + " out of place");
        file.members[name] = bytes.mid(at, size);
        const qsizetype zeros = name == "project" ? file.Word(56) - size : name == "index" ? 20 : 0;
        if (bytes.mid(at + size, zeros) != QByteArray(zeros, '\0'))
            return fail("no zeros behind " + name);
        at += size + zeros;
    }
    return at == bytes.size() ? file : fail("wrong length");
}
