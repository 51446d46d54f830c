// An image in memory. Row 0 is at the bottom.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "Colour.h"

namespace plom {

struct Image {
  int Width = 0;
  int Height = 0;
  std::vector<std::uint8_t> Rgba;  // 4 bytes for each pixel

  Image() = default;
  Image(int width, int height, Colour fill = {0, 0, 0, 0});

  Colour PixelAt(int x, int y) const;
  void SetPixel(int x, int y, Colour colour);
  bool IsOpaque() const;  // true if no pixel is transparent
};

// All functions that read images accept PNG and JPG. They throw std::runtime_error for other, damaged and huge images.
Image DecodeImage(std::string_view bytes);
std::pair<int, int> SizeOfImage(std::string_view bytes);  // width and height; does not decode the pixels
std::string EncodePng(const Image& image);
std::string EncodeJpg(const Image& image, int quality = 75);
Image ReadImage(const std::filesystem::path& path);

Image Resized(const Image& image, int width, int height);
Image Cropped(const Image& image, int x, int y, int width, int height);

}  // namespace plom
