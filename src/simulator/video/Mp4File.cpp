/*
 * Records frames and optional sound into an MP4 file with the FFmpeg libraries. The constructor
 * opens the encoders and writes the header, so both tracks are fixed from then on. Frames are
 * scaled and converted, sound is collected into blocks, and both go through Encode, which writes
 * the finished packets to the shared container. Close has to come last: it empties the encoders
 * and writes the trailer that completes the file. A failed step throws an exception.
 */
#include "Mp4File.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <utility>

namespace plom {
namespace {

// FFmpeg functions report errors as negative numbers, while zero and positive results mean
// success.
void ThrowIfFailed(int result, const char* operation) {
  if (result < 0) throw std::runtime_error(std::string("The video cannot be recorded: ") + operation + " failed.");
}

struct Deleter {
  void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
  void operator()(AVFrame* frame) const { av_frame_free(&frame); }
  void operator()(AVPacket* packet) const { av_packet_free(&packet); }
  void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
  void operator()(AVFormatContext* container) const {
    // Closes the file if Close wasn't reached, for example after an exception. After Close, pb is
    // null and this does nothing. Freeing the container would not close the file.
    avio_closep(&container->pb);
    avformat_free_context(container);
  }
};
template <class T>
using Owned = std::unique_ptr<T, Deleter>;

class Mp4File : public IMp4File {
 public:
  Mp4File(const std::filesystem::path& path, const VideoFormat& format)
      : _secondsBetweenKeyFrames(format.SecondsBetweenKeyFrames) {
    av_log_set_level(AV_LOG_ERROR);
    const int width = format.Width, height = format.Height;
    // YUV420P stores one colour value for each block of 2 x 2 pixels.
    if (width % 2 != 0 || height % 2 != 0) throw std::invalid_argument("A video's width and height must be even.");
    AVFormatContext* container = nullptr;
    ThrowIfFailed(avformat_alloc_output_context2(&container, nullptr, "mp4", path.c_str()), "opening the file");
    _container.reset(container);
    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_H264);
    if (!codec) codec = avcodec_find_encoder(AV_CODEC_ID_MPEG4);
    if (!codec) throw std::runtime_error("The video cannot be recorded: there is no encoder.");
    _videoTrack.Codec.reset(avcodec_alloc_context3(codec));
    _videoTrack.Codec->width = width;
    _videoTrack.Codec->height = height;
    _videoTrack.Codec->pix_fmt = AV_PIX_FMT_YUV420P;
    // Times of frames are thus in milliseconds, as AddFrame calculates them.
    _videoTrack.Codec->time_base = {1, 1000};
    _videoTrack.Codec->framerate = {format.FramesPerSecond, 1};
    // Without a given rate, 4 bits per pixel and second are used: 1280 x 720 gives 3,686,400 bits
    // per second. The conversion to 64 bits comes first, so that the product can't overflow an
    // int.
    _videoTrack.Codec->bit_rate =
        format.BitsPerSecond > 0 ? format.BitsPerSecond : static_cast<std::int64_t>(width) * height * 4;
    // The encoder counts frames, not seconds: 2 s at 30 frames per second give 60.
    if (_secondsBetweenKeyFrames > 0)
      _videoTrack.Codec->gop_size = static_cast<int>(_secondsBetweenKeyFrames * format.FramesPerSecond);
    // The results of setting these options are ignored, so that an encoder without them, such as
    // the MPEG-4 one, can still be used.
    av_opt_set(_videoTrack.Codec->priv_data, "preset", "veryfast", 0);
    // Encodes each frame without delay, because delayed frames would need 300 MB.
    av_opt_set(_videoTrack.Codec->priv_data, "tune", "zerolatency", 0);
    OpenEncoder(_videoTrack);
    _videoFrame.reset(av_frame_alloc());
    _videoFrame->format = AV_PIX_FMT_YUV420P;
    _videoFrame->width = width;
    _videoFrame->height = height;
    ThrowIfFailed(av_frame_get_buffer(_videoFrame.get(), 0), "preparing a frame");
    // Must happen before the header is written, because the header describes all tracks.
    if (format.SamplesPerSecond > 0) OpenSoundEncoder(format.SamplesPerSecond, format.Channels);
    ThrowIfFailed(avio_open(&_container->pb, path.c_str(), AVIO_FLAG_WRITE), "writing the file");
    ThrowIfFailed(avformat_write_header(_container.get(), nullptr), "writing the file");
  }

  void AddFrame(const FrameView& frame, double seconds) override {
    // The scaler is reused while the frame's size stays the same, otherwise it is freed and
    // replaced. The function takes over the old one, hence release() instead of get().
    _frameScaler.reset(sws_getCachedContext(_frameScaler.release(), frame.Width, frame.Height, AV_PIX_FMT_RGBA,
                                            _videoFrame->width, _videoFrame->height, AV_PIX_FMT_YUV420P, SWS_BILINEAR,
                                            nullptr, nullptr, nullptr));
    // The encoder may still refer to the previous frame's buffer. In this case the frame gets a
    // new one, so that the old image isn't overwritten.
    ThrowIfFailed(av_frame_make_writable(_videoFrame.get()), "preparing a frame");
    // The first row of frame.Rgba is the bottom of the image. So the scaler starts at the last row and goes backwards.
    const int rowBytes = frame.Width * 4;
    const std::uint8_t* topRow[]{frame.Rgba.data() + static_cast<std::ptrdiff_t>(rowBytes) * (frame.Height - 1)};
    const int stride[]{-rowBytes};
    sws_scale(_frameScaler.get(), topRow, stride, 0, frame.Height, _videoFrame->data, _videoFrame->linesize);
    // Times must increase from frame to frame. Example: frames at 0.0101 s and 0.0104 s would both
    // get 10 ms, so the second gets 11.
    _videoFrame->pts = std::max(_lastFrameMilliseconds + 1, static_cast<std::int64_t>(seconds * 1000));
    _lastFrameMilliseconds = _videoFrame->pts;
    // Requests key frames by time, because the encoder places them by the number of frames: if the phone draws few
    // frames per second, they would be too far apart.
    const bool isKeyFrame = _secondsBetweenKeyFrames > 0 && seconds >= _nextKeyFrameAt;
    // The same frame object is used again each time, so the type must also be reset for ordinary
    // frames.
    _videoFrame->pict_type = isKeyFrame ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;
    // Counts from this frame, not from the planned time: with an interval of 2 s, a key frame at
    // 2.3 s is followed by one at 4.3 s or later.
    if (isKeyFrame) _nextKeyFrameAt = seconds + _secondsBetweenKeyFrames;
    Encode(_videoTrack, _videoFrame.get());
  }

  void AddSoundSamples(const std::vector<float>& samples, double seconds) override {
    if (!_soundTrack.Codec) return;
    // Only the first call's time is used. Later samples follow directly, since their position
    // results from the number of samples before them. Example: a start at 0.5 s with 48,000
    // samples per second gives position 24,000.
    if (_soundSamplePosition < 0)
      _soundSamplePosition = static_cast<std::int64_t>(seconds * _soundTrack.Codec->sample_rate);
    _pendingSoundSamples.insert(_pendingSoundSamples.end(), samples.begin(), samples.end());
    const std::size_t channelCount = ChannelCount();
    const auto samplesPerBlock = static_cast<std::size_t>(_soundTrack.Codec->frame_size);
    // The encoder takes blocks of a fixed size, and the rest waits for the next call. Example:
    // with a frame_size of 1024 and two channels, 5000 pending values give two blocks of 2048 and
    // leave 904.
    while (_pendingSoundSamples.size() >= samplesPerBlock * channelCount)
      EncodeSoundBlock(samplesPerBlock, channelCount);
  }

  void Close() override {
    // A null frame tells the encoder that no more will follow, so it returns the packets it still
    // holds. It accepts no frames after this.
    Encode(_videoTrack, nullptr);
    if (_soundTrack.Codec) {
      const std::size_t channelCount = ChannelCount();
      // Only the last block may be shorter than frame_size, so the rest is encoded here and not
      // earlier.
      if (_pendingSoundSamples.size() >= channelCount)
        EncodeSoundBlock(_pendingSoundSamples.size() / channelCount, channelCount);
      Encode(_soundTrack, nullptr);
    }
    ThrowIfFailed(av_write_trailer(_container.get()), "finishing the file");
    // Closed here and not left to the deleter, because the last data may be written only now, and
    // the deleter ignores errors.
    ThrowIfFailed(avio_closep(&_container->pb), "finishing the file");
  }

 private:
  struct Track {
    Owned<AVCodecContext> Codec;
    // Belongs to the container, which frees it.
    AVStream* Stream = nullptr;
  };

  std::size_t ChannelCount() const { return static_cast<std::size_t>(_soundTrack.Codec->ch_layout.nb_channels); }

  void OpenEncoder(Track& track) {
    // The container wants the encoder's parameters in its header instead of in the stream. The
    // flag only has an effect if it is set before the encoder is opened.
    if (_container->oformat->flags & AVFMT_GLOBALHEADER) track.Codec->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    ThrowIfFailed(avcodec_open2(track.Codec.get(), track.Codec->codec, nullptr), "starting the encoder");
    track.Stream = avformat_new_stream(_container.get(), nullptr);
    track.Stream->time_base = track.Codec->time_base;
    // Has to follow avcodec_open2, which creates the parameters that are copied here.
    ThrowIfFailed(avcodec_parameters_from_context(track.Stream->codecpar, track.Codec.get()), "starting the encoder");
  }

  void OpenSoundEncoder(int samplesPerSecond, int channelCount) {
    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
    if (!codec) throw std::runtime_error("The video cannot be recorded: there is no encoder for sound.");
    _soundTrack.Codec.reset(avcodec_alloc_context3(codec));
    _soundTrack.Codec->sample_rate = samplesPerSecond;
    _soundTrack.Codec->sample_fmt = AV_SAMPLE_FMT_FLTP;
    av_channel_layout_default(&_soundTrack.Codec->ch_layout, channelCount);
    // One unit is one sample, so positions counted in samples serve directly as times.
    _soundTrack.Codec->time_base = {1, samplesPerSecond};
    OpenEncoder(_soundTrack);
  }

  void EncodeSoundBlock(std::size_t samplesPerChannel, std::size_t channelCount) {
    Owned<AVFrame> frame(av_frame_alloc());
    frame->format = AV_SAMPLE_FMT_FLTP;
    frame->nb_samples = static_cast<int>(samplesPerChannel);
    frame->sample_rate = _soundTrack.Codec->sample_rate;
    av_channel_layout_copy(&frame->ch_layout, &_soundTrack.Codec->ch_layout);
    ThrowIfFailed(av_frame_get_buffer(frame.get(), 0), "preparing sound");
    for (std::size_t c = 0; c < channelCount; ++c)
      for (std::size_t i = 0; i < samplesPerChannel; ++i)
        reinterpret_cast<float*>(frame->data[c])[i] = _pendingSoundSamples[i * channelCount + c];
    _pendingSoundSamples.erase(
        _pendingSoundSamples.begin(),
        _pendingSoundSamples.begin() + static_cast<std::ptrdiff_t>(samplesPerChannel * channelCount));
    // The block gets the position of its first sample, and the counter moves on to the next block.
    frame->pts =
        std::exchange(_soundSamplePosition, _soundSamplePosition + static_cast<std::int64_t>(samplesPerChannel));
    Encode(_soundTrack, frame.get());
  }

  void Encode(Track& track, const AVFrame* frame) {
    ThrowIfFailed(avcodec_send_frame(track.Codec.get(), frame), "encoding");
    const Owned<AVPacket> packet(av_packet_alloc());
    // A frame may yield no packet or several. The loop ends when the encoder needs more input or
    // has been emptied.
    while (avcodec_receive_packet(track.Codec.get(), packet.get()) == 0) {
      // The container may have chosen another unit of time while writing the header. Example: from
      // 1/1000 s to 1/16000 s, 40 becomes 640.
      av_packet_rescale_ts(packet.get(), track.Codec->time_base, track.Stream->time_base);
      packet->stream_index = track.Stream->index;
      // Sorts the packets of both tracks by time and takes over the packet's data, which leaves
      // the packet empty for the next round.
      ThrowIfFailed(av_interleaved_write_frame(_container.get(), packet.get()), "writing the file");
    }
  }

  Owned<AVFormatContext> _container;
  Track _videoTrack, _soundTrack;
  Owned<AVFrame> _videoFrame;
  Owned<SwsContext> _frameScaler;
  std::vector<float> _pendingSoundSamples;
  std::int64_t _soundSamplePosition = -1;  // in samples of one channel. Negative before the first sound
  std::int64_t _lastFrameMilliseconds = -1;
  const double _secondsBetweenKeyFrames;
  double _nextKeyFrameAt = 0;
};

}  // namespace
}  // namespace plom

plom::IMp4File* NewMp4File(const std::filesystem::path& path, const plom::VideoFormat& format) {
  // The caller owns the returned object and has to delete it.
  return new plom::Mp4File(path, format);
}
