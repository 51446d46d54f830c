// Reads and writes PNG with libpng, and JPG with libjpeg-turbo.
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <jpeglib.h>

#include <jerror.h>
#include <png.h>

#include "Files.h"
#include "Image.h"

namespace plom {
namespace {

constexpr int CHANNELS = 4;
constexpr std::int64_t MAXIMUM_PIXELS = 128'000'000;  // half a gigabyte in memory
constexpr int MAXIMUM_SCANS = 500;                    // in a JPG, as even a tiny scan may take 10 ms
constexpr const char* NOT_AN_IMAGE_MESSAGE = "The bytes are no PNG or JPG image.";
constexpr const char* DAMAGED_MESSAGE = "The image is damaged.";

// Runs calls of an image library, and throws std::runtime_error with this message if the library reports an error. The
// library reports errors by a jump to `onError`. The jump skips destructors, so `libraryCalls` must not create objects
// that need a destructor.
template <typename LibraryCalls>
void CallImageLibrary(std::jmp_buf& onError, const char* message, const LibraryCalls& libraryCalls) {
  if (setjmp(onError)) throw std::runtime_error(message);
  libraryCalls();
}

void ThrowIfTooLarge(const Image& image) {
  if (static_cast<std::int64_t>(image.Width) * image.Height > MAXIMUM_PIXELS)
    throw std::runtime_error("The image is too large to be shown.");
}

void AllocatePixels(Image& image) {
  image.Rgba.resize(static_cast<std::size_t>(image.Width) * static_cast<std::size_t>(image.Height) * CHANNELS);
}

// Returns the pixels of a row, counted from the top as in files. They are writable, because libjpeg-turbo requires this
// even when it only reads them.
std::uint8_t* RowFromTop(const Image& image, int row) {
  const std::size_t y = static_cast<std::size_t>(image.Height - 1 - row);
  return const_cast<std::uint8_t*>(image.Rgba.data()) + y * static_cast<std::size_t>(image.Width) * CHANNELS;
}

struct PngReader {
  PngReader() {
    if (!Info) throw std::bad_alloc();
  }
  ~PngReader() { png_destroy_read_struct(&Png, &Info, nullptr); }
  PngReader(const PngReader&) = delete;

  static void ReportError(png_structp png, png_const_charp) { png_longjmp(png, 1); }
  static void IgnoreWarning(png_structp, png_const_charp) {}
  static void ReadBytes(png_structp png, png_bytep bytes, std::size_t count) {
    auto& remainingBytes = *static_cast<std::string_view*>(png_get_io_ptr(png));
    if (count > remainingBytes.size()) png_error(png, "The file is cut off.");
    std::memcpy(bytes, remainingBytes.data(), count);
    remainingBytes.remove_prefix(count);
  }

  png_structp Png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, ReportError, IgnoreWarning);
  png_infop Info = png_create_info_struct(Png);
};

// Reads a PNG. If withPixels is false, the returned image has only its width and height.
Image ReadPng(std::string_view bytes, bool withPixels) {
  const PngReader reader;
  const png_structp png = reader.Png;
  Image image;
  CallImageLibrary(png_jmpbuf(png), NOT_AN_IMAGE_MESSAGE, [&] {
    png_set_read_fn(png, &bytes, PngReader::ReadBytes);
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);  // skip metadata
    png_read_info(png, reader.Info);
    image.Width = static_cast<int>(png_get_image_width(png, reader.Info));
    image.Height = static_cast<int>(png_get_image_height(png, reader.Info));
  });
  ThrowIfTooLarge(image);
  if (!withPixels) return image;
  AllocatePixels(image);
  CallImageLibrary(png_jmpbuf(png), DAMAGED_MESSAGE, [&] {
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 0xff, PNG_FILLER_AFTER);
    for (int pass = png_set_interlace_handling(png); pass > 0; --pass)
      for (int row = 0; row < image.Height; ++row) png_read_row(png, RowFromTop(image, row), nullptr);
    png_read_end(png, nullptr);
  });
  return image;
}

// A decoder or encoder for JPG. Base is jpeg_decompress_struct or jpeg_compress_struct. Errors jump to OnError.
template <typename Base>
struct JpgCoder : Base {
  JpgCoder() : Base{} {
    this->err = jpeg_std_error(&_errorHandlers);
    this->client_data = &OnError;
    _errorHandlers.error_exit = [](j_common_ptr jpg) {
      std::longjmp(*static_cast<std::jmp_buf*>(jpg->client_data), 1);
    };
    _errorHandlers.emit_message = [](j_common_ptr jpg, int) {
      switch (jpg->err->msg_code) {
        // Treats warnings about missing or wrong pixels as errors.
        case JWRN_JPEG_EOF:
        case JWRN_HIT_MARKER:
        case JWRN_HUFF_BAD_CODE:
        case JWRN_ARITH_BAD_CODE:
        case JWRN_MUST_RESYNC: jpg->err->error_exit(jpg); break;
        case JTRC_SOS:  // the message at the start of each scan
          if (reinterpret_cast<j_decompress_ptr>(jpg)->input_scan_number > MAXIMUM_SCANS) jpg->err->error_exit(jpg);
      }
    };
  }
  ~JpgCoder() { jpeg_destroy(reinterpret_cast<j_common_ptr>(this)); }
  JpgCoder(const JpgCoder&) = delete;

  std::jmp_buf OnError;

 private:
  jpeg_error_mgr _errorHandlers;
};

// Converts printing colours (CMYK) to RGB. JPG files store them inverted, so 255 means no ink.
void CmykToRgba(std::vector<std::uint8_t>& pixels) {
  for (std::size_t i = 0; i < pixels.size(); i += CHANNELS) {
    for (std::size_t c = 0; c < 3; ++c) pixels[i + c] = static_cast<std::uint8_t>(pixels[i + c] * pixels[i + 3] / 255);
    pixels[i + 3] = 255;
  }
}

// Reads a JPG. If withPixels is false, the returned image has only its width and height.
Image ReadJpg(std::string_view bytes, bool withPixels) {
  JpgCoder<jpeg_decompress_struct> jpg;
  Image image;
  CallImageLibrary(jpg.OnError, NOT_AN_IMAGE_MESSAGE, [&] {
    jpeg_create_decompress(&jpg);
    jpeg_mem_src(&jpg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    jpeg_read_header(&jpg, true);
    image.Width = static_cast<int>(jpg.image_width);
    image.Height = static_cast<int>(jpg.image_height);
  });
  ThrowIfTooLarge(image);
  if (!withPixels) return image;
  AllocatePixels(image);
  const bool isCmyk = jpg.num_components == CHANNELS;
  CallImageLibrary(jpg.OnError, DAMAGED_MESSAGE, [&] {
    jpg.out_color_space = isCmyk ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&jpg);
    for (int row = 0; row < image.Height; ++row) {
      JSAMPROW rowPixels = RowFromTop(image, row);
      jpeg_read_scanlines(&jpg, &rowPixels, 1);
    }
    jpeg_finish_decompress(&jpg);
  });
  if (isCmyk) CmykToRgba(image.Rgba);
  return image;
}

Image ReadPngOrJpg(std::string_view bytes, bool withPixels) {
  return bytes.starts_with("\x89PNG") ? ReadPng(bytes, withPixels) : ReadJpg(bytes, withPixels);
}

// A file in memory, for libraries that can only write to files.
class MemoryFile {
 public:
  MemoryFile() : _stream(open_memstream(&_bytes, &_size)) {
    if (!_stream) throw std::bad_alloc();
  }
  ~MemoryFile() {
    std::fclose(_stream);
    std::free(_bytes);
  }
  MemoryFile(const MemoryFile&) = delete;

  std::FILE* Stream() const { return _stream; }
  std::string Content() const {
    std::fflush(_stream);
    return {_bytes, _size};
  }

 private:
  char* _bytes = nullptr;
  std::size_t _size = 0;
  std::FILE* _stream;
};

}  // namespace

std::pair<int, int> SizeOfImage(std::string_view bytes) {
  const Image image = ReadPngOrJpg(bytes, false);
  return {image.Width, image.Height};
}

Image DecodeImage(std::string_view bytes) { return ReadPngOrJpg(bytes, true); }

std::string EncodePng(const Image& image) {
  png_image png{.version = PNG_IMAGE_VERSION,
                .width = static_cast<png_uint_32>(image.Width),
                .height = static_cast<png_uint_32>(image.Height),
                .format = PNG_FORMAT_RGBA,
                .flags = PNG_IMAGE_FLAG_FAST};
  const MemoryFile file;
  const int bottomUpStride = -image.Width * CHANNELS;
  if (!png_image_write_to_stdio(&png, file.Stream(), false, image.Rgba.data(), bottomUpStride, nullptr))
    throw std::runtime_error("The image cannot be written as PNG.");
  return file.Content();
}

std::string EncodeJpg(const Image& image, int quality) {
  JpgCoder<jpeg_compress_struct> jpg;
  const MemoryFile file;
  CallImageLibrary(jpg.OnError, "The image cannot be written as JPG.", [&] {
    jpeg_create_compress(&jpg);
    jpeg_stdio_dest(&jpg, file.Stream());
    jpg.image_width = static_cast<JDIMENSION>(image.Width);
    jpg.image_height = static_cast<JDIMENSION>(image.Height);
    jpg.input_components = CHANNELS;
    jpg.in_color_space = JCS_EXT_RGBA;
    jpeg_set_defaults(&jpg);
    jpeg_set_quality(&jpg, quality, true);
    jpeg_start_compress(&jpg, true);
    for (int row = 0; row < image.Height; ++row) {
      JSAMPROW rowPixels = RowFromTop(image, row);
      jpeg_write_scanlines(&jpg, &rowPixels, 1);
    }
    jpeg_finish_compress(&jpg);
  });
  return file.Content();
}

Image ReadImage(const std::filesystem::path& path) {
  try {
    return DecodeImage(ReadFile(path));
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(path.string() + ": " + error.what());
  }
}

}  // namespace plom
