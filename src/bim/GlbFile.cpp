#include "GlbFile.h"

#include <numeric>

#include "BinConverter.h"
#include "GlbUnpacking.h"

namespace plom {
namespace {

constexpr std::size_t HEADER = 12, CHUNK_HEADER = 8;
constexpr std::uint32_t MAGIC = 0x46546C67, VERSION = 2, JSON_CHUNK = 0x4E4F534A, BINARY_CHUNK = 0x004E4942;
// What a file may stand for, in times of its size; a small one may always stand for more, as one shape in many colours.
constexpr std::size_t MOST_PACKING = 16, ALWAYS_VERTICES = 1'000'000, ALWAYS_BYTES = 16 * ALWAYS_VERTICES;

[[noreturn]] void Refuse(const std::string& why) { throw std::runtime_error("The model cannot be read: " + why); }

struct Chunk {
  std::uint32_t Type;
  std::string_view Content;
};

// Takes the next chunk off the bytes.
Chunk TakeChunk(std::string_view& bytes) {
  if (bytes.size() < CHUNK_HEADER) Refuse("a part is missing.");
  const auto length = ReadAt<std::uint32_t>(bytes.data()), type = ReadAt<std::uint32_t>(bytes.data() + 4);
  if (length > bytes.size() - CHUNK_HEADER) Refuse("it has been cut off.");
  const Chunk chunk{type, bytes.substr(CHUNK_HEADER, length)};
  bytes.remove_prefix(CHUNK_HEADER + length);
  return chunk;
}

struct NumberType {
  std::uint32_t Type;
  std::size_t Size;
  float Largest;
  float (*Read)(const char* bytes);
};
template <class T>
constexpr NumberType NumbersOf(std::uint32_t type) {
  return {type, sizeof(T), static_cast<float>(std::numeric_limits<T>::max()),
          [](const char* bytes) { return static_cast<float>(ReadAt<T>(bytes)); }};
}
constexpr std::uint32_t FLOAT = 5126;
constexpr NumberType COMPONENTS[] = {NumbersOf<std::int8_t>(5120),   NumbersOf<std::uint8_t>(5121),
                                     NumbersOf<std::int16_t>(5122),  NumbersOf<std::uint16_t>(5123),
                                     NumbersOf<std::uint32_t>(5125), NumbersOf<float>(FLOAT)};

const NumberType& ComponentOf(std::uint32_t type) {
  const auto* found = std::ranges::find(COMPONENTS, type, &NumberType::Type);
  if (found == std::end(COMPONENTS)) Refuse("its numbers are of an unknown type.");
  return *found;
}

// What a stored number means: whole ones may stand for shares of their range.
float ValueOf(float stored, const GltfAccessor& accessor, const NumberType& type) {
  return accessor.Normalized && type.Type != FLOAT ? std::max(stored / type.Largest, -1.0f) : stored;
}

std::size_t ComponentCountOf(const std::string& type) {
  for (const auto& [name, count] : {std::pair("SCALAR", 1), {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT4", 16}})
    if (type == name) return static_cast<std::size_t>(count);
  Refuse("it has numbers in groups of an unknown kind.");
}

// Whole numbers of that many bytes.
template <class T>
void ReadWhole(const auto& entries, std::vector<std::uint32_t>& numbers) {
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = ReadAt<T>(entries[i]);
}

void ReadWhole(const auto& entries, std::size_t size, std::vector<std::uint32_t>& numbers) {
  switch (size) {
    case 1: return ReadWhole<std::uint8_t>(entries, numbers);
    case 2: return ReadWhole<std::uint16_t>(entries, numbers);
    default: return ReadWhole<std::uint32_t>(entries, numbers);
  }
}

}  // namespace

std::vector<std::uint32_t> SequentialIndices(std::size_t count) {
  std::vector<std::uint32_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 0u);
  return numbers;
}

GlbFile::GlbFile(BytesPtr bytes) : _bytes(std::move(bytes)) {
  std::string_view left = *_bytes;
  if (left.size() < HEADER || ReadAt<std::uint32_t>(left.data()) != MAGIC) Refuse("it is no binary glTF.");
  if (ReadAt<std::uint32_t>(left.data() + 4) != VERSION) Refuse("it is of another version.");
  left.remove_prefix(HEADER);
  const Chunk description = TakeChunk(left);
  if (description.Type != JSON_CHUNK) Refuse("its description is missing.");
  Description = FromJson<GltfDescription>(description.Content);
  if (left.size() >= CHUNK_HEADER)
    if (const Chunk binary = TakeChunk(left); binary.Type == BINARY_CHUNK) _binary = binary.Content;
}

std::size_t GlbFile::MaxVertices() const {
  const auto isPacked = [](const auto& part) { return part.Extensions.Packed.has_value(); };
  const bool hasPacked = std::ranges::any_of(Description.BufferViews, isPacked) ||
                         std::ranges::any_of(Description.Meshes, [&](const GltfMesh& mesh) {
                           return std::ranges::any_of(mesh.Primitives, isPacked);
                         });
  return std::max(ALWAYS_VERTICES, _bytes->size() * (hasPacked ? MOST_PACKING : 1));
}

std::string_view GlbFile::BytesOf(std::uint32_t bufferView) const {
  const GltfBufferView& view = EntryOf(Description.BufferViews, bufferView);
  const auto stored = [this](const auto& part) {
    if (part.Buffer != 0 || EntryOf(Description.Buffers, 0).Uri) Refuse("a part of it lies in another file.");
    if (std::uint64_t{part.ByteOffset} + part.ByteLength > _binary.size()) Refuse("a part lies behind its end.");
    return _binary.substr(part.ByteOffset, part.ByteLength);
  };
  const auto& packed = view.Extensions.Packed;
  if (!packed) return stored(view);
  const auto [known, isNew] = _unpacked.try_emplace(bufferView);
  if (isNew) {
    _unpackedBytes += std::size_t{packed->Count} * packed->ByteStride;
    if (_unpackedBytes > std::max(ALWAYS_BYTES, MOST_PACKING * _bytes->size()))
      Refuse("its numbers unpack to too many.");
    known->second = UnpackView(stored(*packed), *packed);
  }
  return known->second;
}

bool GlbFile::HasData(std::uint32_t index) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  return accessor.BufferView || accessor.Sparse;
}

GlbFile::Entries GlbFile::Find(std::uint32_t bufferView, std::uint32_t offset, std::uint32_t count,
                               std::size_t size) const {
  const std::string_view bytes = BytesOf(bufferView);
  const std::uint32_t wanted = Description.BufferViews[bufferView].ByteStride;
  const std::size_t stride = wanted == 0 ? size : wanted;
  if (count == 0) return {bytes.data(), stride};
  if (std::uint64_t{offset} + (count - 1) * std::uint64_t{stride} + size > bytes.size())
    Refuse("its numbers end too early.");
  return {bytes.data() + offset, stride};
}

std::vector<std::uint32_t> GlbFile::SparsePlaces(const GltfAccessor& accessor) const {
  if (!accessor.Sparse) return {};
  const auto& [view, offset, type] = accessor.Sparse->Indices;
  const std::size_t size = ComponentOf(type).Size;
  const Entries entries = Find(view, offset, accessor.Sparse->Count, size);
  std::vector<std::uint32_t> places(accessor.Sparse->Count);
  ReadWhole(entries, size, places);
  return places;
}

std::vector<std::uint32_t> GlbFile::ReadIndices(std::uint32_t index) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  const std::size_t size = ComponentOf(accessor.ComponentType).Size;
  std::vector<std::uint32_t> indices(accessor.Count);
  if (accessor.BufferView)
    ReadWhole(Find(*accessor.BufferView, accessor.ByteOffset, accessor.Count, size), size, indices);
  if (!accessor.Sparse) return indices;
  const std::vector<std::uint32_t> places = SparsePlaces(accessor);
  std::vector<std::uint32_t> others(places.size());
  ReadWhole(Find(accessor.Sparse->Values.BufferView, accessor.Sparse->Values.ByteOffset, accessor.Sparse->Count, size),
            size, others);
  for (std::size_t i = 0; i < places.size(); ++i)
    if (places[i] < indices.size()) indices[places[i]] = others[i];
  return indices;
}

template <class TargetOf>
void GlbFile::Read(const GltfAccessor& accessor, const std::vector<std::uint32_t>& chosen, std::size_t mostComponents,
                   TargetOf targetOf) const {
  if (!chosen.empty() && chosen.back() >= accessor.Count) Refuse("some vertices lack what others have.");
  const NumberType& number = ComponentOf(accessor.ComponentType);
  const std::size_t components = ComponentCountOf(accessor.Type), size = components * number.Size;
  if (components > mostComponents) Refuse("it has numbers in groups of an unexpected kind.");
  Entries entries{}, others{};
  if (accessor.BufferView) entries = Find(*accessor.BufferView, accessor.ByteOffset, accessor.Count, size);
  const std::vector<std::uint32_t> places = SparsePlaces(accessor);
  if (accessor.Sparse)
    others = Find(accessor.Sparse->Values.BufferView, accessor.Sparse->Values.ByteOffset, accessor.Sparse->Count, size);
  auto next = places.begin();
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    const char* entry = accessor.BufferView ? entries[chosen[i]] : nullptr;
    while (next != places.end() && *next < chosen[i]) ++next;
    if (next != places.end() && *next == chosen[i]) entry = others[static_cast<std::size_t>(next - places.begin())];
    float* target = targetOf(i);
    if (!entry)
      std::fill_n(target, components, 0.0f);
    else if (accessor.ComponentType == FLOAT)
      std::memcpy(target, entry, size);
    else
      for (std::size_t c = 0; c < components; ++c)
        target[c] = ValueOf(number.Read(entry + c * number.Size), accessor, number);
  }
}

std::vector<Vector4> GlbFile::ReadVectors(std::uint32_t index, const std::vector<std::uint32_t>& chosen,
                                          const Vector4& otherwise) const {
  std::vector<Vector4> vectors(chosen.size(), otherwise);
  Read(EntryOf(Description.Accessors, index), chosen, 4, [&](std::size_t entry) { return &vectors[entry][0]; });
  return vectors;
}

void GlbFile::Interpret(std::uint32_t index, std::vector<Vector4>& unpacked, const Vector4& otherwise) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  const NumberType& number = ComponentOf(accessor.ComponentType);
  const auto components = static_cast<int>(ComponentCountOf(accessor.Type));
  for (Vector4& vector : unpacked)
    for (int c = 0; c < Vector4::length(); ++c)
      vector[c] = c < components ? ValueOf(vector[c], accessor, number) : otherwise[c];
}

std::vector<Matrix4> GlbFile::ReadMatrices(std::uint32_t index, std::size_t count) const {
  std::vector<Matrix4> matrices(count, Matrix4(1));
  Read(EntryOf(Description.Accessors, index), SequentialIndices(count), 16,
       [&](std::size_t entry) { return &matrices[entry][0][0]; });
  return matrices;
}

}  // namespace plom
