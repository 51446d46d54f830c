// An image that can be drawn. It can be read and written with or without a graphics context.
#pragma once

#include <memory>
#include <string>

#include "Image.h"

namespace plom {

class Texture {
 public:
  enum class Filter { Nearest, Linear, Mipmaps };
  enum class Wrap { Clamp, Repeat };

  explicit Texture(Image image, Filter filter = Filter::Linear, Wrap wrap = Wrap::Clamp);
  // Something a camera can draw into.
  static std::shared_ptr<Texture> Target(int width, int height);
  ~Texture();

  int Width() const { return _image.Width; }
  int Height() const { return _image.Height; }
  bool IsTarget() const { return _isTarget; }
  const Image& Pixels() const;  // of a drawn target: read back
  void SetPixels(Image image);

 private:
  friend class GraphicsDevice;
  mutable Image _image;
  Filter _filter = Filter::Linear;
  Wrap _wrap = Wrap::Clamp;
  bool _isTarget = false;
  mutable bool _isDrawnTo = false;   // newer than the image
  std::uint32_t _version = 1;
  std::shared_ptr<void> _onDevice;   // the graphics device's side of it
};

using TexturePtr = std::shared_ptr<Texture>;

// From resources/, read once while anyone keeps it: LoadTexture("Images/marker.png").
TexturePtr LoadTexture(const std::string& resourcePath);

}  // namespace plom
