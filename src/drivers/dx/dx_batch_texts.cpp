#include "drivers/dx/dx_batch_texts.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "drivers/dx/dx_link.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/devices/table/device_table.h"

namespace {

constexpr double TextTimeout = 10;
constexpr double StoreTimeout = 20;
constexpr int LongNameLength = 32;
constexpr int ShortNameLength = 16;
constexpr int LongLotLength = 8;
constexpr int ShortLotLength = 4;
constexpr int PHeaderLength = 64;
constexpr int Comments = 3;

const RecorderReply Accepted{RecorderReply::Kind::Accepted};

QByteArray Clean(const QString& text)
{
    return CleanCommandText(text, ",");
}

QByteArray MakeBatchCommand(DeviceType type, const QString& name, const QString& lot)
{
    if (IsLargeDX(type))
        return FormatBytes("BT1,%s,%s", Clean(name.left(LongNameLength)), Clean(lot.left(LongLotLength)));
    if (IsDXP(type))
        return FormatBytes("BB%s,%s", Clean(name.left(LongNameLength)), Clean(lot.left(LongLotLength)));
    return FormatBytes("BB%s,%s,OFF,BATCH", Clean(name.left(ShortNameLength)), Clean(lot.left(ShortLotLength)));
}

QString TrimmedEnd(QByteArrayView text)
{
    while (text.endsWith(' '))
        text.chop(1);
    return FromCodePage(text);
}

/// The fields behind a command's name, as in "BAPump,Miller,Smith".
QByteArrayList FieldsOf(const QByteArray& line)
{
    constexpr int NameLength = 2;
    return line.mid(NameLength).split(',');
}

bool ReadHeaders(int index, DXBatchSettings& settings, RecorderReply& reply)
{
    if (!IsDXP(GetDevice(index).type)) {
        reply = AskRecorder(index, "BA?");
        const QByteArrayList fields = FieldsOf(reply.Data().value_or(QByteArray()));
        for (std::size_t header = 0; header < settings.headers.size(); ++header)
            settings.headers[header] = TrimmedEnd(fields.value(static_cast<qsizetype>(header)));
        return reply.IsList();
    }
    for (std::size_t header = 0; header < settings.headers.size(); ++header) {
        reply = AskRecorder(index, FormatBytes("BH%d?", header + 1));
        if (!reply.IsList())
            return false;
        const QByteArray line = reply.FirstLine();
        settings.headers[header] = TrimmedEnd(QByteArrayView(line).sliced(line.indexOf(',') + 1));
    }
    return true;
}

/// True when the recorder accepts them all.
bool Send(int index, const QByteArrayList& commands, RecorderReply& reply)
{
    return std::ranges::all_of(commands, [&](const QByteArray& command) {
        reply = AskRecorder(index, command);
        return reply.IsAccepted();
    });
}

bool WritePHeaders(int index, const DXBatchSettings& settings, RecorderReply& reply)
{
    if (reply = AskRecorder(index, "EE ENG"); reply.kind == RecorderReply::Kind::None)
        return false;
    QByteArrayList commands;
    for (const QString& header : settings.headers)
        commands += FormatBytes("BH%d,%s", commands.size() + 1, Clean(header).leftJustified(PHeaderLength, ' ', true));
    const bool sent = Send(index, commands, reply);
    const RaisedTimeout timeout(index, StoreTimeout);
    const RecorderReply stored = AskRecorder(index, "BE STORE");
    if (sent && stored.kind == RecorderReply::Kind::None)
        reply = stored;
    return sent && stored.kind != RecorderReply::Kind::None;
}

} // namespace

DeviceStatus DXSendBatchTexts(const DriverCall& call)
{
    const QStringList& texts = call.block.texts;
    const DeviceType type = call.device.type;
    const bool accepted = [&] {
        const OpenedDevice opened(call.index, TextTimeout);
        if (!opened) {
            call.block.status = DEV_STATUS_ERROR;
            return false;
        }
        bool allAccepted = true;
        const auto send = [&](const QByteArray& command) {
            const RecorderReply reply = AskRecorder(call.index, command);
            if (!reply.IsAccepted())
                WriteTrace(FromCodePage(reply.FirstLine()), call.device.name);
            allAccepted = allAccepted && reply.IsAccepted();
        };
        if (!texts.value(0).isEmpty() || !texts.value(1).isEmpty())
            send(MakeBatchCommand(type, texts.value(0), texts.value(1)));
        for (int comment = 1; comment <= Comments; ++comment) {
            if (const QString text = texts.value(comment + 1); !text.isEmpty())
                send(FormatBytes(IsLargeDX(type) ? "BU1,%d,%s" : "BC%d,%s", comment, Clean(text)));
        }
        AskRecorder(call.index, "UD0");
        return allAccepted;
    }();
    if (!accepted)
        ServiceMessage(text::CannotSendBatchInfo);
    return call.block.status;
}

DeviceStatus DXSendProjectText(const DriverCall& call)
{
    const OpenedDevice opened(call.index, TextTimeout);
    if (!opened)
        return DEV_STATUS_ERROR;
    const QString& text = call.block.text;
    RecorderReply reply;
    if (IsDXP(call.device.type)) {
        reply = AskRecorder(call.index, "BJ 8," + Clean(text.left(LongNameLength)));
    } else {
        AskRecorder(call.index, "SG 8," + Clean(text.left(ShortNameLength)));
        AskRecorder(call.index, "UD0");
        reply = AskRecorder(call.index, "MS 8");
    }
    if (!reply.IsAccepted())
        WriteTrace(FromCodePage(reply.FirstLine()), call.device.name);
    return reply.IsAccepted() ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
}

RecorderReply ReadDXBatchSettings(int index, DXBatchSettings& settings)
{
    const OpenedDevice opened(index);
    RecorderReply reply;
    if (!opened || !ReadHeaders(index, settings, reply))
        return reply;
    reply = AskRecorder(index, "BB?");
    if (!reply.IsList())
        return reply;
    const QByteArrayList fields = FieldsOf(reply.FirstLine());
    settings.batch = TrimmedEnd(fields.value(0));
    settings.lot = LeadingInt(fields.value(1));
    settings.rest = fields.mid(2).join(',');
    return Accepted;
}

RecorderReply WriteDXBatchSettings(int index, const DXBatchSettings& settings)
{
    const OpenedDevice opened(index);
    RecorderReply reply;
    if (!opened)
        return reply;
    const bool isP = IsDXP(GetDevice(index).type);
    const auto& [first, second, third] = settings.headers;
    const bool headersWritten =
        isP ? WritePHeaders(index, settings, reply)
            : Send(index, {FormatBytes("BA%s,%s,%s", Clean(first), Clean(second), Clean(third))}, reply);
    QByteArray batch = FormatBytes("BB%s,%d", Clean(settings.batch), settings.lot);
    if (!isP)
        batch += ',' + settings.rest;
    if (!headersWritten || !Send(index, {batch}, reply))
        return reply;
    AskRecorder(index, "UD0");
    return Accepted;
}
