// A picture for drawing. Its pixels can be read with or without a graphics context.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "Image.h"

namespace plom {

// The sides of a cube texture. All pictures are upside down in the cube, because the graphics library expects the top
// row first, but images start with the bottom row. The Panorama shader corrects this by reading the cube in the
// opposite direction. So each picture appears on the side opposite to its name: NegativeY above the camera, for
// example.
enum class CubeFace { PositiveX, NegativeX, PositiveY, NegativeY, PositiveZ, NegativeZ };

class Texture {
 public:
  enum class Filter { Nearest, Linear, Mipmaps };  // Mipmaps: also smooth if drawn much smaller
  enum class Wrap { Clamp, Repeat, Mirror };
  // How the texture continues beyond the edges of the picture.
  struct WrapModes {
    Wrap Horizontal, Vertical;
    WrapModes(Wrap both) : Horizontal(both), Vertical(both) {}
    WrapModes(Wrap horizontal, Wrap vertical) : Horizontal(horizontal), Vertical(vertical) {}
    auto operator<=>(const WrapModes&) const = default;
  };
  using Source = std::function<Image()>;

  explicit Texture(Image image, Filter filter = Filter::Mipmaps, WrapModes wrapModes = Wrap::Clamp);
  // Decodes a PNG or JPG, and reduces it to at most 2048 pixels a side. After the upload to the graphics device, only
  // the compressed file stays in main memory. Decoding a photo takes a second, so call this function in a job.
  static std::shared_ptr<Texture> Decode(std::string encodedImage, Filter filter = Filter::Mipmaps,
                                         WrapModes wrapModes = Wrap::Clamp);
  // Creates a texture of this size. `source` computes its pixels when they are needed but not in memory.
  static std::shared_ptr<Texture> CreateFromPixelSource(int width, int height, Source source, WrapModes wrapModes);
  // Creates a texture into which a camera can draw.
  static std::shared_ptr<Texture> CreateTarget(int width, int height);
  // Creates a cube texture: six square pictures round a point. Pixels() returns them one above the other.
  static std::shared_ptr<Texture> CreateCube(int facePixels);
  ~Texture();

  int Width() const { return _image.Width; }
  int Height() const { return _image.Height; }
  bool IsCube() const { return _isCube; }
  bool IsOpaque() const;        // false for targets, and until the pixels are computed for the first time
  const Image& Pixels() const;  // for targets: reads the pixels back from the graphics device
  const Source& PixelSource() const { return _pixelSource; }  // empty: the pixels always stay in memory
  // Replaces the picture. Uploads it at once if there is a graphics context.
  void ReplaceImage(Image image, Source source);
  void SetFace(CubeFace face, const Image& image);  // resizes the image if needed

  std::uint64_t UniqueId() const { return _uniqueId; }  // unique: no other texture ever has it

 private:
  friend class GpuTexture;
  const Image& LoadImageIfNeeded() const;
  void FreePixelsIfRestorable() const;

  mutable Image _image;  // may have no pixels if _pixelSource can compute them
  Source _pixelSource;
  Filter _filter = Filter::Linear;
  WrapModes _wrapModes = Wrap::Clamp;
  bool _isCameraTarget = false;
  bool _isCube = false;
  mutable bool _isGpuCopyNewer = false;  // a camera has drawn into the texture since the last ReadBack()
  mutable std::optional<bool> _isOpaque;
  std::uint32_t _version = 1;
  std::uint64_t _uniqueId;
  mutable std::shared_ptr<void> _gpuTexture;  // a GpuTexture
};

using TexturePtr = std::shared_ptr<Texture>;

}  // namespace plom
