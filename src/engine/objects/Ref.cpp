#include "Ref.h"

#include <vector>

namespace plom {
namespace {

// Each object has a slot with a generation number. The number increases when the object is destroyed, so that old
// handles no longer match.
struct ReferenceSlots {
  // Reserves slots for four million objects, because a growing vector would copy megabytes within a frame. Unused slots
  // take no physical memory.
  ReferenceSlots() {
    constexpr std::size_t RESERVED_SLOT_COUNT = 1 << 22;
    Generations.reserve(RESERVED_SLOT_COUNT);
    FreeSlotIndices.reserve(RESERVED_SLOT_COUNT);
  }

  std::vector<std::uint32_t> Generations;
  std::vector<std::uint32_t> FreeSlotIndices;
};

ReferenceSlots& GlobalSlots() {
  static auto* slots = new ReferenceSlots;  // never freed: static variables may destroy objects at exit
  return *slots;
}

}  // namespace

Referable::Referable() {
  ReferenceSlots& slots = GlobalSlots();
  if (slots.FreeSlotIndices.empty()) {
    _slotIndex = static_cast<std::uint32_t>(slots.Generations.size());
    slots.Generations.push_back(1);
  } else {
    _slotIndex = slots.FreeSlotIndices.back();
    slots.FreeSlotIndices.pop_back();
  }
  _generation = slots.Generations[_slotIndex];
}

Referable::~Referable() {
  InvalidateReferences();
  GlobalSlots().FreeSlotIndices.push_back(_slotIndex);
}

void Referable::InvalidateReferences() {
  std::uint32_t& generation = GlobalSlots().Generations[_slotIndex];
  if (generation == _generation) ++generation;
}

bool Referable::IsGenerationCurrent(std::uint32_t slotIndex, std::uint32_t generation) {
  return GlobalSlots().Generations[slotIndex] == generation;
}

}  // namespace plom
