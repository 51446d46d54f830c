// The pictures of all models that stand share a fixed amount of memory: as long as they need more, the largest are
// halved. The pool's threads make them ready, and the graphics device takes one in each frame, or a few small ones.
// Main thread.
#pragma once

#include <map>

#include "Jobs.h"
#include "Texture.h"

namespace plom {

class ModelPictures {
 public:
  static constexpr std::int64_t MOST_BYTES = 256 << 20;

  explicit ModelPictures(std::int64_t mostBytes = MOST_BYTES) : _mostBytes(mostBytes) {}

  // Whether it can be drawn without a wait. It is made ready from the first time on that somebody asks.
  bool IsReady(const TexturePtr& picture);
  void Update();  // in each frame

 private:
  struct Entry {
    std::weak_ptr<Texture> Picture;
    Texture::Source Source;  // in its full size, as the next
    int Width = 0, Height = 0;
    int Halvings = 0;                                        // that it shall have
    std::optional<int> ShownHalvings = {};                   // none: it is not ready yet
    int WorkHalvings = 0;                                    // of the next
    std::shared_ptr<Job<std::shared_ptr<Image>>> Work = {};  // that makes it

    std::int64_t Bytes(int halvings) const;
  };
  void FitAll();
  void ShowNext();
  void Show(Entry& entry);
  bool BeginWork();

  const std::int64_t _mostBytes;
  std::map<std::uint64_t, Entry> _entries;  // by the textures' numbers
  bool _hasNew = false, _isBusy = false;
};

}  // namespace plom
