#pragma once

// Small files of recorders and loggers, put together byte by byte. All were recorded on 1 July 2024 from about 10:00.

#include "support/data_file_decoder.h"

#include <QByteArray>
#include <QList>

#include <algorithm>

/// The clock value of 10:00:00 on that day.
inline constexpr double RecordingTime = 1719846000;

class FileBytes : public QByteArray {
public:
    FileBytes(const QByteArray& bytes = {}) : QByteArray(bytes) {}

    bool bigEndian = false;

    /// Grows the file as needed.
    FileBytes& Text(qsizetype at, const QByteArray& text)
    {
        append(std::max<qsizetype>(at + text.size() - size(), 0), '\0');
        replace(at, text.size(), text);
        return *this;
    }

    template <class T>
    FileBytes& Put(qsizetype at, std::initializer_list<T> values)
    {
        for (const T value : values) {
            QByteArray bytes(reinterpret_cast<const char*>(&value), sizeof value);
            if (bigEndian)
                std::reverse(bytes.begin(), bytes.end());
            Text(std::exchange(at, at + sizeof value), bytes);
        }
        return *this;
    }
    FileBytes& Bytes(qsizetype at, std::initializer_list<std::uint8_t> values) { return Put(at, values); }
    FileBytes& Words(qsizetype at, std::initializer_list<std::int16_t> values) { return Put(at, values); }
    FileBytes& Longs(qsizetype at, std::initializer_list<std::int32_t> values) { return Put(at, values); }
};

/// A DX200 "S1" with channels 3 (16 bits) and 31 (32 bits): three scans half a second apart, the second at 10:00:00.5.
inline FileBytes DxFile(bool minMax = false, bool bigEndian = false)
{
    FileBytes file;
    file.bigEndian = bigEndian;
    file.Text(0, "u!").Bytes(4, {bigEndian, 1, minMax}).Text(12, "S1  ").Text(28, "Kiln");
    file.Words(76, {320, 128, 448, 900, 2}).Longs(92, {3}).Longs(100, {1}).Bytes(105, {3}).Words(106, {500});
    file.Bytes(108, {24, 7, 1, 10, 0, 0, 4}).Text(182, QByteArray(40, '\xFF')).Bytes(182, {30, 7}).Bytes(192, {9});
    file.Text(222, "Hall  ").Text(238, "Empty").Words(286, {3, 1, 1});
    file.Longs(320, {-205, 805}).Words(332, {2}).Bytes(339, {1}).Text(340, "^C    Oven  ").Bytes(362, {17});
    file.Longs(384, {0, 100000}).Words(396, {30}).Bytes(400, {0x86, 0, 0, 2}).Text(404, "bar");
    file.Bytes(448, {0, 0x6, 2, 0, 24, 7, 1, 10, 0, 0, 4}).Bytes(464, {24, 7, 1, 10, 0, 1, 0});
    file.Bytes(476, {1, 0x1, 7, 0, 24, 7, 1, 10, 0, 1, 0}).Bytes(497, {0xFF}).Bytes(504, {1, 1, 0, 0, 24, 7, 1});
    file.Text(532, "Door open\r\nx").Bytes(548, {24, 7, 1, 10, 0, 1, 0});
    file.Text(580 + 36, "Drying").Text(580 + 84, "B7").Words(580 + 100, {12}).Text(580 + 150, "Fine").Bytes(899, {0});
    file.bigEndian = true;
    for (const auto& [word, number] : {std::pair<std::int16_t, int>{215, 70000}, {0x7FFF, -1}, {0x7C7C, 0x7C7C7C7D}}) {
        minMax ? file.Words(file.size(), {word, 300}) : file.Words(file.size(), {word});
        minMax ? file.Longs(file.size(), {number, 5}) : file.Longs(file.size(), {number});
    }
    file.bigEndian = bigEndian;
    return file;
}

inline FileBytes CxFile()
{
    return DxFile(true, true).Text(0, "u0").Bytes(5, {33}).Words(80, {900, 2});
}

/// Two channels and five records of which the header counts three, at 5 s; as min/max, two records at 10 s.
inline FileBytes VrFile(bool minMax = false)
{
    FileBytes file;
    file.Text(0, "/ ").Text(4, "YD").Bytes(10, {2}).Words(20, {6}).Words(48, {minMax}).Longs(64, {minMax ? 4 : 3});
    file.Longs(76, {minMax ? 2 : 1}).Words(84, {5}).Bytes(89, {0, 0, 10, 1, 7}).Words(94, {2024});
    file.Bytes(131, {1})
        .Text(156, "\xE1"
                   "C  ")
        .Text(184, "Oven")
        .Bytes(195, {2})
        .Text(220, "V");
    file.Bytes(257, {1}).Words(260, {-100, 500, 1, 2}).Words(324, {1, 2, 0, 250});
    return file.Words(384, {10, 100, 20, 200, 0x7FFF, 300, 40, 400, 50, 500});
}

/// An OR1400 whose ring of three scans, half a second apart, starts at the last record. Triggered at its second scan.
inline FileBytes OrFile()
{
    FileBytes file;
    file.Text(0, ".\"").Words(10, {4, 1, 2, 1, 6, 10}).Longs(68, {3, 2, 1}).Words(80, {10}).Bytes(82, {1, 1});
    file.Longs(84, {5}).Bytes(89, {0, 0, 10, 1, 7, 24});
    file.Words(128, {0}).Bytes(130, {1, 2}).Text(156, "V").Text(184, "CH1");
    file.Words(192, {2}).Bytes(194, {1, 1, 0, 0, 0, 1}).Longs(200, {3, 2, 10, 1}).Text(248, "CH2");
    file.Words(256, {4}).Bytes(258, {0xC5, 0, 0, 0, 0, 4}).Longs(264, {1, 10, 0}).Words(276, {0, 100, 5, 55});
    file.Text(284, "\xE1"
                   "C")
        .Text(312, "CH3")
        .Words(320, {65})
        .Text(376, "CHB5");
    file.Bytes(390, {1, 4})
        .Bytes(426, {2})
        .Words(432, {100, 0})
        .Bytes(440, {1})
        .Put<float>(442, {2, 1})
        .Text(450, "bar");
    file.Words(640, {50, 4}).Longs(644, {100}).Words(648, {2});
    file.Words(650, {0x7C7D, 5}).Longs(654, {200}).Words(658, {1});
    return file.Words(660, {-25, 6}).Longs(664, {300}).Words(668, {0});
}

/// Analog inputs 1 and 3 (scaled), pulse, logic and one calculation: two scans at 0.2 s.
inline FileBytes Xl100File(bool newLayout)
{
    FileBytes file;
    file.Text(0, "XL100").Text(32, newLayout ? "1.03" : "1.025").Longs(5588, {1}).Longs(11124, {3}).Words(11128, {15});
    file.Text(48, "Oven ").Longs(60, {2, 3}).Put<double>(72, {-200, 1370}).Words(88, {3});
    file.Longs(252, {1, 2}).Put<double>(264, {0, 1}).Longs(288, {1, 3}).Put<double>(296, {100, 300}).Longs(312, {8, 2});
    file.Longs(2364, {3, 1}).Put<double>(2376, {0, 50}).Text(2440, "Door").Longs(8564, {1});
    for (int block = 0; block < 32; ++block)
        file.Longs(5728 + 88 * block + 12, {block == 4 ? 0 : -1});
    file.Put<double>(6080 + 40, {0, 10}).Words(6080 + 56, {2}).Longs(6080 + 68, {14}).Text(6080 + 80, "pcs ");
    if (newLayout)
        file.Longs(11136, {2});
    else
        file.Bytes(11082, {1});
    const int data = newLayout ? 11700 : 11147;
    file.Words(data - 16, {2024, 7, 1, 1, 10, 0, 0, 500});
    file.Words(data, {215, 5000, 150}).Bytes(data + 6, {2}).Put<float>(data + 7, {77, 1.5f});
    file.Words(data + 15, {32767, -32768, -1}).Bytes(data + 21, {1}).Put<float>(data + 22, {77, 1e38f});
    return file.Text(file.size(), QByteArray(newLayout ? 0 : 1800 + 1962, 'x'));
}

/// Inputs 1, 2 and 4 (scaled) of four: three scans at 100 ms.
inline FileBytes GlFile(const QByteArray& model = "GL840")
{
    FileBytes file(QByteArray(35, ' ').replace(0, 7, "$Common") + "\r\n  HeaderSiz = 1024\r\n  Model = \"" + model +
                   "\"\r\n  CH = 4CH\r\n  Label = \"L77\"\r\n$$Data\r\n  TempUnit = C\r\n  Sample = 100ms\r\n"
                   "  Order = CH1,CH2,CH4,Alarm1,AlarmOut\r\n$Amp\r\n  CH1 = M,DC, 1_5V,Off\r\n"
                   "  CH2 = M,TEMP,1V,Off,TC_K,500\r\n  CH3 = NC\r\n  CH4 = M,DC,20mV\r\n$Measure\r\n$$Time\r\n"
                   "  Start = 2024-07-01,10:00:00\r\n  Stop = 2024-07-01,10:00:01\r\n$$Scale\r\n"
                   "  CH1 = Off,0,1,0,1,0,\"x\"\r\n  CH4 = On,0,2000,100,500,3,\"\\X017F\"\r\n$EndHeader\r\n");
    file.bigEndian = true;
    file.Words(1024, {4000, 860, 1000, 0, 0, 0x7FFC, -32767, 0x7FFD, 0, 0, 8000, 40, 0, 0, 0});
    std::uint32_t crc = 0xFFFFFFFF;
    for (const char byte : QByteArray(file.mid(1024) + file.mid(35, 1024 - 35))) {
        crc ^= static_cast<std::uint8_t>(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = crc & 1 ? crc >> 1 ^ 0x82F63B78 : crc >> 1;
    }
    return file.Text(7, "\r\n CheckSum = " + QByteArray::number(crc, 16));
}

/// For three traces at 0.5 s: "IS1", "IU2" one sample late, and a logic word.
inline QByteArray DlHeaderFile()
{
    const QList<QByteArrayList> rows{{"$PublicInfo"},
                                     {"Model", "DL716"},
                                     {"Endian", "Big"},
                                     {"DataFormat", "Trace"},
                                     {"GroupNumber", "2"},
                                     {"TraceTotalNumber", "3"},
                                     {"DataOffset", "0"},
                                     {"$Group1"},
                                     {"TraceNumber", "2"},
                                     {"BlockNumber", "1"},
                                     {"TraceName", "Ch 1", "Ch2"},
                                     {"BlockSize", "3", "3"},
                                     {"VResolution", "0.5", "1"},
                                     {"VOffset", "1", "0"},
                                     {"VDataType", "IS1", "IU2"},
                                     {"VUnit", "mV", "A"},
                                     {"VMaxData", "100", "65535"},
                                     {"VMinData", "-100", "0"},
                                     {"HResolution", "0.5", "0.5"},
                                     {"Date", "24/07/01", "24/07/01"},
                                     {"Time", "10:00:00", "10:00:00"},
                                     {"$Group2"},
                                     {"TraceNumber", "1"},
                                     {"BlockNumber", "1"},
                                     {"TraceName", "Bits"},
                                     {"BlockSize", "2"},
                                     {"VResolution", "1"},
                                     {"VOffset", "0"},
                                     {"VDataType", "B16"},
                                     {"VUnit", "?"},
                                     {"VMaxData", "1"},
                                     {"VMinData", "0"},
                                     {"HResolution", "0.5"},
                                     {"Date", "24/07/01"},
                                     {"Time", "10:00:00"},
                                     {"InputModule", "ADC", "ADC", "Logic"},
                                     {"PhaseShift", "0", "1", "0"}};
    QByteArray text;
    for (const QByteArrayList& row : rows) {
        text += row[0].leftJustified(18);
        for (const QByteArray& value : row.mid(1))
            text += value.leftJustified(15);
        text += "\r\n";
    }
    return text;
}

inline FileBytes WvfFile()
{
    return FileBytes().Bytes(0, {2, 0xFE, 4, 0xFF, 0xFE, 0, 1, 0, 2, 0, 5, 1, 0});
}

inline QByteArray WagoRecord(QByteArray payload)
{
    // The masking word is stored with its low byte first, which is how the CRC is stored in a data file too.
    const QByteArray check = DataFileDecoder::Crc(payload);
    for (qsizetype at = 0; at < payload.size() / 2 * 2; ++at)
        payload[at] = static_cast<char>(payload[at] ^ check[at % 2]);
    return FileBytes("\x31\xEC").Longs(2, {static_cast<int>(payload.size())}) + check + payload;
}

/// "W42" with AI1, AI2, a power module, M1, CI1, DI1, DI2 and from version 2.0 on two alarm bits: three scans.
inline FileBytes WagoFile(std::int16_t version = 20, const QByteArray& serialNumber = "W42")
{
    const int numbers = version >= 17 ? 28 : 16;
    const auto length = static_cast<std::int16_t>(18 + 4 * numbers + 1 + (version >= 20 ? 8 : 0));
    FileBytes header("W\x02" + serialNumber);
    header.Words(20, {2, 2, 1, 1, length, 452, 461, 1, version, 2, 1}).Bytes(42, {0x25}).Words(43, {2, 0x4003});
    header.Text(47, "\x02kW").Words(50, {2}).Text(52, "\x01K");
    const auto scan = [&](std::uint8_t second, float first, float other, float alarm) {
        FileBytes bytes(QByteArray(length, '\0'));
        bytes.Words(0, {2024}).Bytes(2, {7, 1, 10, 0, second, 50}).Put<float>(18, {first, other});
        bytes.Put<float>(14 + 4 * numbers, {80000})
            .Bytes(18 + 4 * numbers, {2})
            .Put<float>(19 + 4 * numbers, {1, alarm});
        return bytes.left(length);
    };
    return QByteArray(WagoRecord(header) + WagoRecord(scan(0, 12, 9.5e31f, 0) + scan(5, 4, 9.5e33f, 1e31f) + "12345") +
                      WagoRecord(scan(7, -2e37f, 20, 0)));
}

inline FileBytes WagoTextFile()
{
    return QByteArray("Serial:;W42\r\nChannels:;3\r\nUnits:;;;BOOL;\xB0"
                      "C;bar\r\n#;Time;;a;b;c\r\n"
                      "1;01.07.2024 10:00:00;0;1;1,5;---\r\n2;01.07.2024 10:00:03;0;0;2,5;7\r\n");
}

inline FileBytes Watch32File(const QByteArray& start = {})
{
    const QByteArray text =
        start + "[KOPF]\r\nHersteller=Walcher\r\nSerial=W32-1;x\r\nphysikalischer eingang=1E01;Kanal 03;\r\n"
                "Dimension=m\xC2\xB3;K\r\nStartdatum=01.07.2024 10:00:00\r\nEnddatum=01.07.2024 10:00:20\r\n"
                "[DATEN]\r\n01.07.2024 10:00:00;ND;3.5;9\r\n01.07.2024 10:00:10;2;ND\r\n"
                "01.07.2024 10:00:20;OFF\r\n";
    std::uint32_t sum = 0;
    for (int q = 0; const signed char c : text) {
        if (q != 0 && q % 4 == 0)
            sum = (sum ^ 0xFEDCCDEF) >> 31 ? (sum ^ 0xFEDCCDEF) >> 1 : (sum ^ 0xFEDCCDEF) << 1;
        sum += static_cast<std::uint32_t>(c) << 8 * (q % 4);
        q = (q + 1) % 4 == 0 ? 4 : q + 1;
    }
    return QByteArray(text + "\r\n[Checksumme]\r\n" + QByteArray::number(sum, 16) + ";\r\n");
}
