#include "Ref.h"

#include <vector>

namespace plom {
namespace {

// Each object has a slot with a generation number. It increases when the object is destroyed, so that old handles no
// longer match.
struct Slots {
  // Reserves room for four million objects, as growing would copy megabytes within a frame. Unused room costs no
  // memory.
  Slots() {
    constexpr std::size_t MAX_OBJECTS = 1 << 22;
    Generations.reserve(MAX_OBJECTS);
    Free.reserve(MAX_OBJECTS);
  }

  std::vector<std::uint32_t> Generations;
  std::vector<std::uint32_t> Free;
};

Slots& GlobalSlots() {
  static auto* slots = new Slots;  // never freed: static variables may hold objects until the process ends
  return *slots;
}

}  // namespace

Referable::Referable() {
  Slots& slots = GlobalSlots();
  if (slots.Free.empty()) {
    _slotIndex = static_cast<std::uint32_t>(slots.Generations.size());
    slots.Generations.push_back(1);
  } else {
    _slotIndex = slots.Free.back();
    slots.Free.pop_back();
  }
  _generation = slots.Generations[_slotIndex];
}

Referable::~Referable() {
  EndReferences();
  GlobalSlots().Free.push_back(_slotIndex);
}

void Referable::EndReferences() {
  std::uint32_t& generation = GlobalSlots().Generations[_slotIndex];
  if (generation == _generation) ++generation;
}

bool Referable::IsCurrent(std::uint32_t slot, std::uint32_t generation) {
  return GlobalSlots().Generations[slot] == generation;
}

}  // namespace plom
