// An image that can be drawn. It can be read with or without a graphics context.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "Image.h"

namespace plom {

// The sides of a cube texture. Their first row is the upper one: a picture put there as it is stands on its head, which
// the Panorama shader turns back for the whole cube; it shows NegativeY above and PositiveY below.
enum class CubeFace { PositiveX, NegativeX, PositiveY, NegativeY, PositiveZ, NegativeZ };

class Texture {
 public:
  enum class Filter { Nearest, Linear, Mipmaps };  // Mipmaps: smooth also when shown much smaller
  enum class Wrap { Clamp, Repeat, Mirror };
  // What follows behind the picture's edges.
  struct Wraps {
    Wrap Across, Up;
    Wraps(Wrap both) : Across(both), Up(both) {}
    Wraps(Wrap across, Wrap up) : Across(across), Up(up) {}
    auto operator<=>(const Wraps&) const = default;
  };
  using Source = std::function<Image()>;

  explicit Texture(Image image, Filter filter = Filter::Mipmaps, Wraps wraps = Wrap::Clamp);
  // From the bytes of a PNG or JPG, no larger than a screen can show it. Once it is drawn it keeps only a file, which
  // takes a fraction of the memory. A photo takes a second: make it in a job.
  static std::shared_ptr<Texture> Decode(std::string file, Filter filter = Filter::Mipmaps, Wraps wraps = Wrap::Clamp);
  // Of that size. Its pixels are made when somebody asks for them, and again after the device has lost them.
  static std::shared_ptr<Texture> Made(int width, int height, Source source, Wraps wraps);
  // Something a camera can draw into.
  static std::shared_ptr<Texture> Target(int width, int height);
  // Six pictures around a point; in Pixels() they stand above each other.
  static std::shared_ptr<Texture> Cube(int facePixels);
  ~Texture();

  int Width() const { return _image.Width; }
  int Height() const { return _image.Height; }
  bool IsCube() const { return _isCube; }
  bool IsOpaque() const;                                 // false also while nobody has made its pixels
  const Image& Pixels() const;                           // of a drawn target: read back
  const Source& PixelSource() const { return _source; }  // none: it keeps its pixels
  // From now on it is this picture, which the device takes at once.
  void Replace(Image image, Source source);
  void SetFace(CubeFace face, const Image& image);  // resized where needed

  std::uint64_t Number() const { return _number; }  // of no other texture, ever

 private:
  friend class GpuTexture;
  const Image& Picture() const;
  void PictureIsOnDevice() const;

  mutable Image _image;  // without its pixels when they are only on the device
  Source _source;        // makes the pixels again
  Filter _filter = Filter::Linear;
  Wraps _wraps = Wrap::Clamp;
  bool _isTarget = false;
  bool _isCube = false;
  mutable bool _isDrawnTo = false;  // newer than the image
  mutable std::optional<bool> _isOpaque;
  std::uint32_t _version = 1;
  std::uint64_t _number;
  mutable std::shared_ptr<void> _onDevice;  // the graphics device's side of it
};

using TexturePtr = std::shared_ptr<Texture>;

}  // namespace plom
