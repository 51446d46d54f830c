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

  int Width() const;
  int Height() const;
  const Image& Pixels() const;  // of a drawn target: read back
  void SetPixels(Image image);

 private:
  friend class GraphicsDevice;
  struct Parts;
  std::unique_ptr<Parts> _parts;
};

using TexturePtr = std::shared_ptr<Texture>;

// From resources/, read once while anyone keeps it: LoadTexture("Images/marker.png").
TexturePtr LoadTexture(const std::string& resourcePath);

}  // namespace plom
