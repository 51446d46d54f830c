/*
 * Fills, reads, changes, resizes and cuts pixels that lie row after row in one buffer, as red,
 * green, blue and alpha bytes. Single pixels are converted between these bytes and float colours,
 * while resizing and cropping work on the bytes directly. Both of these leave their source
 * unchanged and write into a new image, which the constructor has already filled with transparent
 * black.
 */
#include "Image.h"

#include <cstring>

namespace plom {
namespace {

constexpr int CHANNELS = 4;

// Rounds to the nearest byte, so 0.5 gives 128, and a byte that PixelAt divided by 255 comes back
// unchanged.
std::uint8_t ToByte(float channel) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(channel, 0.0f, 1.0f) * 255));
}

}  // namespace

Image::Image(int width, int height, Colour fill)
    : Width(width),
      Height(height),
      Rgba(static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * CHANNELS) {
  const std::array pixelBytes{ToByte(fill.R), ToByte(fill.G), ToByte(fill.B), ToByte(fill.A)};
  for (std::size_t i = 0; i < Rgba.size(); ++i) Rgba[i] = pixelBytes[i % CHANNELS];
}

// x must be below Width, because at() only checks against the whole buffer: in a 4x4 image, (4, 0)
// is the pixel (0, 1).
Colour Image::PixelAt(int x, int y) const {
  const std::uint8_t* pixel = &Rgba.at(
      (static_cast<std::size_t>(y) * static_cast<std::size_t>(Width) + static_cast<std::size_t>(x)) * CHANNELS);
  return {pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f, pixel[3] / 255.0f};
}

void Image::SetPixel(int x, int y, Colour colour) {
  std::uint8_t* pixel = &Rgba.at(
      (static_cast<std::size_t>(y) * static_cast<std::size_t>(Width) + static_cast<std::size_t>(x)) * CHANNELS);
  pixel[0] = ToByte(colour.R);
  pixel[1] = ToByte(colour.G);
  pixel[2] = ToByte(colour.B);
  pixel[3] = ToByte(colour.A);
}

// Looks at the alpha bytes alone, from index 3 in steps of 4. An empty image counts as opaque.
bool Image::IsOpaque() const {
  for (std::size_t i = CHANNELS - 1; i < Rgba.size(); i += CHANNELS)
    if (Rgba[i] != 255) return false;
  return true;
}

// Each new pixel is the mean of the pixels that it replaces, so that reduced pictures stay smooth. Transparent pixels
// have less influence on the mean colour.
Image Resized(const Image& image, int width, int height) {
  Image resized(width, height);
  if (image.Rgba.empty()) return resized;
  for (int y = 0; y < height; ++y) {
    // The product is 64-bit as it may exceed an int. Reducing 5 rows to 2 averages rows 0-1 and
    // 2-4.
    const int sourceBottom = static_cast<int>(static_cast<std::int64_t>(y) * image.Height / height);
    // Takes at least one row, so enlarging repeats pixels: from 2 rows to 4, the sources are 0, 0,
    // 1, 1.
    const int sourceTop =
        std::max(sourceBottom + 1, static_cast<int>(static_cast<std::int64_t>(y + 1) * image.Height / height));
    for (int x = 0; x < width; ++x) {
      const int sourceLeft = static_cast<int>(static_cast<std::int64_t>(x) * image.Width / width);
      const int sourceRight =
          std::max(sourceLeft + 1, static_cast<int>(static_cast<std::int64_t>(x + 1) * image.Width / width));
      std::array<std::uint64_t, CHANNELS> channelSums{};
      for (int sourceY = sourceBottom; sourceY < sourceTop; ++sourceY)
        for (int sourceX = sourceLeft; sourceX < sourceRight; ++sourceX) {
          const std::uint8_t* pixel =
              &image.Rgba[(static_cast<std::size_t>(sourceY) * image.Width + sourceX) * CHANNELS];
          for (int c = 0; c < 3; ++c) channelSums[c] += static_cast<std::uint64_t>(pixel[c]) * pixel[3];
          channelSums[3] += pixel[3];
        }
      std::uint8_t* pixel = &resized.Rgba[(static_cast<std::size_t>(y) * width + x) * CHANNELS];
      const auto sourcePixelCount = static_cast<std::uint64_t>((sourceTop - sourceBottom) * (sourceRight - sourceLeft));
      // Without any alpha the colour stays 0, which avoids a division by zero. Adding half the
      // divisor rounds to nearest: opaque red beside a transparent pixel gives red 255, alpha 128.
      for (int c = 0; c < 3 && channelSums[3] > 0; ++c)
        pixel[c] = static_cast<std::uint8_t>((channelSums[c] + channelSums[3] / 2) / channelSums[3]);
      pixel[3] = static_cast<std::uint8_t>((channelSums[3] + sourcePixelCount / 2) / sourcePixelCount);
    }
  }
  return resized;
}

Image Cropped(const Image& image, int x, int y, int width, int height) {
  if (x < 0 || y < 0 || width < 0 || height < 0 || x + width > image.Width || y + height > image.Height)
    throw std::out_of_range("The cropped area lies outside the image.");
  Image cropped(width, height);
  // Copies row by row, because a source row may be wider than the cropped one.
  for (int row = 0; row < height; ++row)
    std::memcpy(&cropped.Rgba[static_cast<std::size_t>(row) * width * CHANNELS],
                &image.Rgba[(static_cast<std::size_t>(y + row) * image.Width + x) * CHANNELS],
                static_cast<std::size_t>(width) * CHANNELS);
  return cropped;
}

}  // namespace plom
