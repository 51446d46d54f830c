#include "Image.h"

#include <cstdlib>
#include <cstring>

namespace {

// The decoder reads tables that a damaged file does not fill, and unpacks whatever the file asks for.
constexpr std::size_t SPARE_BYTES = 1 << 20;

// The picture that is being decoded. Its last block is the image's own memory: a photo is too large to be copied.
struct Decoding {
  std::size_t LargestBlock = SPARE_BYTES;
  std::size_t PixelBytes = 0;  // when finished
  std::vector<std::uint8_t> Pixels;
};
thread_local Decoding decoding;

void* Allocate(std::size_t size) {
  if (size > decoding.LargestBlock) return nullptr;
  const std::size_t last = decoding.PixelBytes;
  const bool isLast = last > 0 && (size == last || size == last + 1);  // a spare byte for JPG
  if (!isLast || !decoding.Pixels.empty()) return std::calloc(1, size);
  try {
    decoding.Pixels.resize(size);
    return decoding.Pixels.data();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

void Free(void* block) {
  if (block && block == decoding.Pixels.data())
    decoding.Pixels = {};
  else
    std::free(block);
}

void* Reallocate(void* block, std::size_t oldSize, std::size_t size) {
  void* larger = Allocate(size);
  if (!larger) return nullptr;
  if (block) std::memcpy(larger, block, std::min(oldSize, size));
  Free(block);
  return larger;
}

}  // namespace

#define STBI_MALLOC(size) Allocate(size)
#define STBI_REALLOC_SIZED(block, oldSize, size) Reallocate(block, oldSize, size)
#define STBI_FREE(block) Free(block)
#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_ONLY_JPEG
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wsign-compare"
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

#include "Files.h"

namespace plom {
namespace {

constexpr int CHANNELS = 4;
constexpr std::int64_t LARGEST_PIXEL_COUNT = 128'000'000;  // half a gigabyte
constexpr std::size_t LARGEST_FILE = 1u << 30;             // bytes

// Files start with the top row.
std::vector<std::uint8_t> TopDown(const Image& image) {
  const std::size_t row = static_cast<std::size_t>(image.Width) * CHANNELS;
  std::vector<std::uint8_t> flipped(image.Rgba.size());
  for (int y = 0; y < image.Height; ++y)
    std::copy_n(image.Rgba.begin() + static_cast<std::ptrdiff_t>(row * y), row,
                flipped.begin() + static_cast<std::ptrdiff_t>(row * (image.Height - 1 - y)));
  return flipped;
}

void Append(void* text, void* bytes, int size) {
  static_cast<std::string*>(text)->append(static_cast<const char*>(bytes), static_cast<std::size_t>(size));
}

std::uint8_t ToByte(float part) { return static_cast<std::uint8_t>(std::lround(std::clamp(part, 0.0f, 1.0f) * 255)); }

}  // namespace

Image::Image(int width, int height, Colour fill)
    : Width(width),
      Height(height),
      Rgba(static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * CHANNELS) {
  const std::array bytes{ToByte(fill.R), ToByte(fill.G), ToByte(fill.B), ToByte(fill.A)};
  for (std::size_t i = 0; i < Rgba.size(); ++i) Rgba[i] = bytes[i % CHANNELS];
}

Colour Image::At(int x, int y) const {
  const std::uint8_t* pixel = &Rgba.at(
      (static_cast<std::size_t>(y) * static_cast<std::size_t>(Width) + static_cast<std::size_t>(x)) * CHANNELS);
  return {pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f, pixel[3] / 255.0f};
}

void Image::Set(int x, int y, Colour colour) {
  std::uint8_t* pixel = &Rgba.at(
      (static_cast<std::size_t>(y) * static_cast<std::size_t>(Width) + static_cast<std::size_t>(x)) * CHANNELS);
  pixel[0] = ToByte(colour.R);
  pixel[1] = ToByte(colour.G);
  pixel[2] = ToByte(colour.B);
  pixel[3] = ToByte(colour.A);
}

bool Image::IsOpaque() const {
  for (std::size_t i = CHANNELS - 1; i < Rgba.size(); i += CHANNELS)
    if (Rgba[i] != 255) return false;
  return true;
}

std::pair<int, int> SizeOfImage(std::string_view bytes) {
  int width = 0, height = 0, channels = 0;
  decoding = {2 * bytes.size() + SPARE_BYTES, 0, {}};
  if (!stbi_info_from_memory(reinterpret_cast<const stbi_uc*>(bytes.data()),
                             static_cast<int>(std::min(bytes.size(), LARGEST_FILE)), &width, &height, &channels))
    throw std::runtime_error("The bytes are no PNG or JPG image.");
  if (static_cast<std::int64_t>(width) * height > LARGEST_PIXEL_COUNT)
    throw std::runtime_error("The image is too large to be shown.");
  return {width, height};
}

Image DecodeImage(std::string_view bytes) {
  auto [width, height] = SizeOfImage(bytes);
  int channels = 0;
  const auto* data = reinterpret_cast<const stbi_uc*>(bytes.data());
  const int size = static_cast<int>(std::min(bytes.size(), LARGEST_FILE));
  const std::size_t pixelBytes = static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * CHANNELS;
  decoding = {std::max(2 * pixelBytes, 2 * bytes.size()) + SPARE_BYTES, pixelBytes, {}};  // a pixel may take 8 bytes
  stbi_set_flip_vertically_on_load_thread(true);
  stbi_uc* pixels = stbi_load_from_memory(data, size, &width, &height, &channels, CHANNELS);
  if (pixels && pixels != decoding.Pixels.data()) {  // another block had the same size
    decoding.Pixels.assign(pixels, pixels + pixelBytes);
    std::free(pixels);
  }
  Image image;
  image.Width = width;
  image.Height = height;
  image.Rgba = std::exchange(decoding, {}).Pixels;
  if (!pixels) throw std::runtime_error("The image is damaged.");
  image.Rgba.resize(pixelBytes);
  return image;
}

std::string EncodePng(const Image& image) {
  std::string bytes;
  const auto pixels = TopDown(image);
  if (!stbi_write_png_to_func(Append, &bytes, image.Width, image.Height, CHANNELS, pixels.data(),
                              image.Width * CHANNELS))
    throw std::runtime_error("The image cannot be written as PNG.");
  return bytes;
}

std::string EncodeJpg(const Image& image, int quality) {
  std::string bytes;
  const auto pixels = TopDown(image);
  if (!stbi_write_jpg_to_func(Append, &bytes, image.Width, image.Height, CHANNELS, pixels.data(), quality))
    throw std::runtime_error("The image cannot be written as JPG.");
  return bytes;
}

Image ReadImage(const std::filesystem::path& path) {
  try {
    return DecodeImage(ReadFile(path));
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(path.string() + ": " + error.what());
  }
}

// Averages what falls into each new pixel, so that small pictures of large ones stay smooth. Colours count as much as
// they are seen.
Image Resized(const Image& image, int width, int height) {
  Image resized(width, height);
  if (image.Rgba.empty()) return resized;
  for (int y = 0; y < height; ++y) {
    const int bottom = static_cast<int>(static_cast<std::int64_t>(y) * image.Height / height);
    const int top = std::max(bottom + 1, static_cast<int>(static_cast<std::int64_t>(y + 1) * image.Height / height));
    for (int x = 0; x < width; ++x) {
      const int left = static_cast<int>(static_cast<std::int64_t>(x) * image.Width / width);
      const int right = std::max(left + 1, static_cast<int>(static_cast<std::int64_t>(x + 1) * image.Width / width));
      std::array<std::uint64_t, CHANNELS> sums{};
      for (int sy = bottom; sy < top; ++sy)
        for (int sx = left; sx < right; ++sx) {
          const std::uint8_t* pixel = &image.Rgba[(static_cast<std::size_t>(sy) * image.Width + sx) * CHANNELS];
          for (int c = 0; c < 3; ++c) sums[c] += static_cast<std::uint64_t>(pixel[c]) * pixel[3];
          sums[3] += pixel[3];
        }
      std::uint8_t* pixel = &resized.Rgba[(static_cast<std::size_t>(y) * width + x) * CHANNELS];
      const auto count = static_cast<std::uint64_t>((top - bottom) * (right - left));
      for (int c = 0; c < 3 && sums[3] > 0; ++c)
        pixel[c] = static_cast<std::uint8_t>((sums[c] + sums[3] / 2) / sums[3]);
      pixel[3] = static_cast<std::uint8_t>((sums[3] + count / 2) / count);
    }
  }
  return resized;
}

Image Cropped(const Image& image, int x, int y, int width, int height) {
  if (x < 0 || y < 0 || width < 0 || height < 0 || x + width > image.Width || y + height > image.Height)
    throw std::out_of_range("The cut lies outside the image.");
  Image cut(width, height);
  for (int row = 0; row < height; ++row)
    std::memcpy(&cut.Rgba[static_cast<std::size_t>(row) * width * CHANNELS],
                &image.Rgba[(static_cast<std::size_t>(y + row) * image.Width + x) * CHANNELS],
                static_cast<std::size_t>(width) * CHANNELS);
  return cut;
}

}  // namespace plom
