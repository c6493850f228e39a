#include "features/screens/paint/video_clip.h"

#include "common/files/path_substitutions.h"
#include "features/screens/paint/video_libraries.h"

#include <QBuffer>
#include <QFile>
#include <QFileInfo>

#include <algorithm>
#include <span>

namespace {

constexpr int ReadBufferSize = 32768;
constexpr std::int64_t MostPixels = 4096 * 4096;
constexpr int ShortestFrameMilliseconds = 15;
constexpr int LongestFrameMilliseconds = 60000;
/// The converter works in blocks, and may write past the end of a row.
constexpr int RowPadding = 32;

int ReadSource(void* source, std::uint8_t* buffer, int size)
{
    const qint64 count = static_cast<QIODevice*>(source)->read(reinterpret_cast<char*>(buffer), size);
    return count > 0 ? static_cast<int>(count) : AVERROR_EOF;
}

std::int64_t SeekSource(void* source, std::int64_t offset, int whence)
{
    auto& device = *static_cast<QIODevice*>(source);
    if (whence & AVSEEK_SIZE)
        return device.size();
    const int origin = whence & ~AVSEEK_FORCE;
    const qint64 target = offset + (origin == SEEK_CUR ? device.pos() : origin == SEEK_END ? device.size() : 0);
    return target >= 0 && target <= device.size() && device.seek(target) ? target : -1;
}

} // namespace

/// The libraries get bytes and never a name, so that they open nothing else, and may only read them as AVI.
class VideoClip::Decoder {
public:
    Decoder(const VideoLibraries& libraries, std::unique_ptr<QIODevice> source)
        : m_av(libraries), m_source(std::move(source))
    {
    }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    ~Decoder()
    {
        Close();
        m_av.sws_freeContext(m_converter);
        m_av.av_frame_free(&m_picture);
        m_av.av_packet_free(&m_packet);
    }

    /// From the start.
    bool Open()
    {
        Close();
        m_av.av_log_set_level(AV_LOG_QUIET);
        m_source->seek(0);
        m_io = m_av.avio_alloc_context(static_cast<std::uint8_t*>(m_av.av_malloc(ReadBufferSize)), ReadBufferSize, 0,
                                       m_source.get(), ReadSource, nullptr, SeekSource);
        m_format = m_av.avformat_alloc_context();
        m_format->pb = m_io;
        if (m_av.avformat_open_input(&m_format, "", m_av.av_find_input_format("avi"), nullptr) < 0)
            return false;
        const AVCodec* codec = nullptr;
        m_stream = m_av.av_find_best_stream(m_format, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0);
        if (m_stream < 0)
            return false;
        const AVStream& stream = *m_format->streams[m_stream];
        frameSeconds = av_q2d(stream.time_base);
        m_codec = m_av.avcodec_alloc_context3(codec);
        m_codec->max_pixels = MostPixels;
        return m_av.avcodec_parameters_to_context(m_codec, stream.codecpar) >= 0 &&
               m_av.avcodec_open2(m_codec, codec, nullptr) >= 0;
    }

    /// Null at the end.
    QImage Next()
    {
        if (!m_codec || !m_av.avcodec_is_open(m_codec))
            return {};
        for (bool draining = false; m_av.avcodec_receive_frame(m_codec, m_picture) != 0;) {
            if (draining)
                return {};
            draining = m_av.av_read_frame(m_format, m_packet) < 0;
            if (draining || m_packet->stream_index == m_stream)
                m_av.avcodec_send_packet(m_codec, draining ? nullptr : m_packet);
            m_av.av_packet_unref(m_packet);
        }
        return Convert();
    }

    double frameSeconds = 0;

private:
    void Close()
    {
        m_av.avcodec_free_context(&m_codec);
        m_av.avformat_close_input(&m_format);
        if (m_io)
            m_av.av_freep(&m_io->buffer);
        m_av.avio_context_free(&m_io);
    }

    QImage Convert()
    {
        const int width = m_picture->width;
        const int height = m_picture->height;
        m_converter =
            m_av.sws_getCachedContext(m_converter, width, height, static_cast<AVPixelFormat>(m_picture->format), width,
                                      height, AV_PIX_FMT_RGB32, SWS_BILINEAR, nullptr, nullptr, nullptr);
        QImage padded(width + RowPadding, height + 1, QImage::Format_ARGB32);
        if (!m_converter || padded.isNull())
            return {};
        std::uint8_t* const planes[4] = {padded.bits()};
        const int strides[4] = {static_cast<int>(padded.bytesPerLine())};
        m_av.sws_scale(m_converter, m_picture->data, m_picture->linesize, 0, height, planes, strides);
        return padded.copy(0, 0, width, height);
    }

    const VideoLibraries& m_av;
    std::unique_ptr<QIODevice> m_source;
    AVIOContext* m_io = nullptr;
    AVFormatContext* m_format = nullptr;
    AVCodecContext* m_codec = nullptr;
    SwsContext* m_converter = nullptr;
    AVPacket* m_packet = m_av.av_packet_alloc();
    AVFrame* m_picture = m_av.av_frame_alloc();
    int m_stream = -1;
};

VideoClip::VideoClip() = default;
VideoClip::~VideoClip() = default;

std::unique_ptr<VideoClip> VideoClip::Open(const QString& file, const QByteArray& content, bool transparent)
{
    std::unique_ptr<QIODevice> source;
    if (content.isEmpty()) {
        source = std::make_unique<QFile>(ToNativePath(file));
    } else {
        auto buffer = std::make_unique<QBuffer>();
        buffer->setData(content);
        source = std::move(buffer);
    }
    if ((content.isEmpty() && !QFileInfo(ToNativePath(file)).isFile()) || !source->open(QIODevice::ReadOnly))
        return nullptr;
    const VideoLibraries* libraries = VideoLibraries::Get();
    if (!libraries)
        return nullptr;
    std::unique_ptr<VideoClip> clip(new VideoClip);
    clip->m_decoder = std::make_unique<Decoder>(*libraries, std::move(source));
    if (!clip->m_decoder->Open() || !clip->TakeFrame())
        return nullptr;
    if (transparent) {
        clip->m_keyColor = clip->m_frame.pixel(0, 0) & RGB_MASK;
        clip->Rewind();
    }
    return clip;
}

std::chrono::milliseconds VideoClip::FrameTime() const
{
    const double milliseconds = m_decoder->frameSeconds * 1000;
    return std::chrono::milliseconds(milliseconds > ShortestFrameMilliseconds
                                         ? qRound(std::min<double>(milliseconds, LongestFrameMilliseconds))
                                         : ShortestFrameMilliseconds);
}

bool VideoClip::TakeFrame()
{
    QImage frame = m_decoder->Next();
    if (frame.isNull())
        return false;
    // A fourth byte in a clip is no opacity.
    for (QRgb& pixel : std::span(reinterpret_cast<QRgb*>(frame.bits()), frame.sizeInBytes() / sizeof(QRgb)))
        pixel = (pixel & RGB_MASK) == m_keyColor ? 0 : pixel | ~RGB_MASK;
    m_frame = std::move(frame);
    return true;
}

void VideoClip::NextFrame()
{
    if (!TakeFrame())
        Rewind();
}

void VideoClip::Rewind()
{
    if (m_decoder->Open())
        TakeFrame();
}
