// An image that can be drawn. It can be read with or without a graphics context.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Image.h"

namespace plom {

// The sides of a cube texture. Their first row is the upper one: a picture put there as it is stands on its head, which
// the Panorama shader turns back for the whole cube; it shows NegativeY above and PositiveY below.
enum class CubeFace { PositiveX, NegativeX, PositiveY, NegativeY, PositiveZ, NegativeZ };

class Texture {
 public:
  enum class Filter { Nearest, Linear, Mipmaps };  // Mipmaps: smooth also when shown much smaller
  enum class Wrap { Clamp, Repeat };

  explicit Texture(Image image, Filter filter = Filter::Mipmaps, Wrap wrap = Wrap::Clamp);
  // From the bytes of a PNG or JPG. Once it is drawn it keeps only these, which take a fraction of the memory.
  static std::shared_ptr<Texture> Decode(std::string file, Filter filter = Filter::Mipmaps, Wrap wrap = Wrap::Clamp);
  // Something a camera can draw into.
  static std::shared_ptr<Texture> Target(int width, int height);
  // Six pictures around a point; in Pixels() they stand above each other.
  static std::shared_ptr<Texture> Cube(int facePixels);
  ~Texture();

  int Width() const { return _image.Width; }
  int Height() const { return _image.Height; }
  bool IsCube() const { return _isCube; }
  const Image& Pixels() const;                      // of a drawn target: read back
  void SetFace(CubeFace face, const Image& image);  // resized where needed

  std::uint64_t Number() const { return _number; }  // of no other texture, ever

 private:
  friend class DeviceTexture;
  const Image& Picture() const;
  void PictureIsOnDevice() const;

  mutable Image _image;  // without its pixels when they are only on the device
  std::string _file;     // that it was decoded from, if any
  Filter _filter = Filter::Linear;
  Wrap _wrap = Wrap::Clamp;
  bool _isTarget = false;
  bool _isCube = false;
  mutable bool _isDrawnTo = false;  // newer than the image
  std::uint32_t _version = 1;
  std::uint64_t _number;
  mutable std::shared_ptr<void> _onDevice;  // the graphics device's side of it
};

using TexturePtr = std::shared_ptr<Texture>;

}  // namespace plom
