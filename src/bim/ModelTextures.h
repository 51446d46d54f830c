// The pictures of all models that stand share a fixed amount of memory: as long as they need more, the largest are
// halved. The pool's threads make them ready, and the graphics device takes one in each frame, or a few small ones.
// Main thread.
#pragma once

#include <map>

#include "Jobs.h"
#include "Texture.h"

namespace plom {

class ModelTextures {
 public:
  static constexpr std::int64_t MAX_BYTES = 256 << 20;

  explicit ModelTextures(std::int64_t maxBytes = MAX_BYTES) : _mostBytes(maxBytes), _mostBytesAtWork(maxBytes / 4) {}

  // Whether it can be drawn without a wait. It is made ready from the first time on that somebody asks.
  bool IsReady(const TexturePtr& picture);
  void Update();  // in each frame

 private:
  struct Made {
    Image Pixels;
    Texture::Source Source;  // of these
  };
  struct Entry {
    std::weak_ptr<Texture> Picture;
    Texture::Source Source;
    int Width = 0, Height = 0;  // of what comes from there
    int Halvings = 0;           // that are still to be done
    bool IsReady = false;
    std::shared_ptr<Job<std::shared_ptr<Made>>> Work = {};
    int WorkHalvings = 0;

    std::int64_t Bytes(int halvings) const;
  };
  static Made Make(const Texture::Source& source, int halvings);
  void FitAll();
  void ShowNext();
  static void Show(Entry& entry);
  bool BeginWork();

  const std::int64_t _mostBytes;
  const std::int64_t _mostBytesAtWork;      // of these, kept free for pictures that are being made
  std::map<std::uint64_t, Entry> _entries;  // by the textures' numbers
  bool _hasNew = false, _isBusy = false;
};

}  // namespace plom
