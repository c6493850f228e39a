#include "features/import/file_formats.h"

#include "engine/devices/table/device_types.h"
#include "engine/project/file/project_text.h"

#include <algorithm>

namespace {

using Kind = ImportFormat;
using Type = DeviceType;

constexpr int ComparedBannerLength = 20;

struct Extension {
    const char* text;
    ImportFormat format;
};

constexpr Extension Extensions[] = {
    {".GEV", Kind::GX}, {".GDS", Kind::GX},  {".GSE", Kind::GX},  {".GSD", Kind::GX},  {".WVF", Kind::DL},
    {".RTM", Kind::DL}, {".DAD", Kind::DXA}, {".DAE", Kind::DXA}, {".DSE", Kind::DXA}, {".DSD", Kind::DXA},
};

struct Signature {
    const char* start;
    ImportFileKind kind;
};

constexpr Signature Signatures[] = {
    {"u@", {Kind::DXP}},
    {"MX", {Kind::MX}},
    {"XL100", {Kind::XL100}},
    {"/ ", {Kind::VR, Type::VR200}},
    {"* ", {Kind::Yokogawa, Type::UR1000}},
    {"*!", {Kind::Yokogawa, Type::UR1000}},
    {"*#", {Kind::Yokogawa, Type::UR1800}},
    {"*\"", {Kind::Yokogawa, Type::UR1800}},
    {"! ", {Kind::Yokogawa, Type::HR2300}},
    {"\" ", {Kind::Yokogawa, Type::LR8100}},
    {"r!", {Kind::Yokogawa, Type::DC100}},
    {"r\"", {Kind::Yokogawa, Type::DR232}},
    {".\"", {Kind::Yokogawa, Type::OR1400}},
    {"p#", {Kind::Yokogawa, Type::OR1400}},
    {"-\"", {Kind::Yokogawa, Type::ORM}},
    {"\x74\x14", {Kind::Yokogawa, Type::OR100}},
    {"\x74\x15", {Kind::Yokogawa, Type::OR300}},
    {"u ", {Kind::DX, Type::DX100}},
    {"u!", {Kind::DX, Type::DX100}},
    {"uP", {Kind::DX, Type::FX100}},
    {"u0", {Kind::CX, Type::CX2000}},
    {"up", {Kind::CX, Type::CX2000}},
    {"\x31\xEC", {Kind::WagoBinary}},
};

/// Four models share the signatures of the DX100.
DeviceType ModelOfDxFile(QByteArrayView header)
{
    constexpr int ModelPosition = 5;
    enum Model {
        Dx200 = 1,
        Mv100 = 16,
        Mv200 = 17
    };
    const int model = header.size() > ModelPosition ? header[ModelPosition] : 0;
    return model == Dx200 ? Type::DX200 : model == Mv100 ? Type::MV100 : model == Mv200 ? Type::MV200 : Type::DX100;
}

bool HasVrMark(QByteArrayView header)
{
    constexpr int MarkPosition = 4;
    return header.size() > MarkPosition && header.sliced(MarkPosition).startsWith("YD");
}

ImportFormat RecogniseText(QByteArrayView header, bool electronicRecords)
{
    const QByteArrayView text(header.begin(), std::ranges::find(header, '\0'));
    const auto has = [text](auto... words) { return (text.contains(QByteArrayView(words)) && ...); };
    if (has("\nHersteller=Walcher"))
        return Kind::W32Com;
    if (!electronicRecords && has("Channels:", "Serial:", "Units:"))
        return Kind::WagoText;
    if (has("$Common", "$$Data", "$$Time"))
        return Kind::GL;
    return has("Messwert-Protokollierung;Seriennummer:") ? Kind::MeasurementProtocol : Kind::Unknown;
}

} // namespace

std::optional<ImportFormat> RecogniseImportPath(const QString& path)
{
    for (const Extension& extension : Extensions) {
        if (path.contains(extension.text, Qt::CaseInsensitive))
            return extension.format;
    }
    return std::nullopt;
}

ImportFileKind RecogniseImportHeader(QByteArrayView header, bool electronicRecords)
{
    if (header.startsWith(QByteArrayView(ProjectFileBanner, ComparedBannerLength)))
        return {Kind::ProjectFile};
    for (const auto& [start, kind] : Signatures) {
        if (header.startsWith(start) && (kind.format != Kind::VR || HasVrMark(header)))
            return {kind.format, kind.deviceType == Type::DX100 ? ModelOfDxFile(header) : kind.deviceType};
    }
    return {RecogniseText(header, electronicRecords)};
}
