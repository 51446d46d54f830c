#include "Ref.h"

#include <vector>

namespace plom {
namespace {

// A slot's generation rises when its object ends, so that old handles no longer match.
struct Slots {
  // Growing with a crowded scene, they would copy megabytes within a frame. Room that is not used costs no memory.
  Slots() {
    constexpr std::size_t ROOM = 1 << 22;
    Generations.reserve(ROOM);
    Free.reserve(ROOM);
  }

  std::vector<std::uint32_t> Generations;
  std::vector<std::uint32_t> Free;
};

Slots& All() {
  static auto* slots = new Slots;  // outlives objects that statics hold
  return *slots;
}

}  // namespace

Referable::Referable() {
  Slots& slots = All();
  if (slots.Free.empty()) {
    _slot = static_cast<std::uint32_t>(slots.Generations.size());
    slots.Generations.push_back(1);
  } else {
    _slot = slots.Free.back();
    slots.Free.pop_back();
  }
  _generation = slots.Generations[_slot];
}

Referable::~Referable() {
  EndReferences();
  All().Free.push_back(_slot);
}

void Referable::EndReferences() {
  std::uint32_t& generation = All().Generations[_slot];
  if (generation == _generation) ++generation;
}

bool Referable::IsCurrent(std::uint32_t slot, std::uint32_t generation) {
  return All().Generations[slot] == generation;
}

}  // namespace plom
