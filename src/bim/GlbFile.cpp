#include "GlbFile.h"

#include <numeric>

#include "BinConverter.h"
#include "GlbDecompression.h"

namespace plom {
namespace {

constexpr std::size_t HEADER = 12, CHUNK_HEADER = 8;
constexpr std::uint32_t MAGIC = 0x46546C67, VERSION = 2, JSON_CHUNK = 0x4E4F534A, BINARY_CHUNK = 0x004E4942;
// Limits for the data of a model: MAX_COMPRESSION times the size of a compressed file, or the minimum limits if they
// are larger. Even a small file can have many copies of a shape, for example in different colours.
constexpr std::size_t MAX_COMPRESSION = 16, MIN_VERTEX_LIMIT = 1'000'000, MIN_BYTE_LIMIT = 16 * MIN_VERTEX_LIMIT;

[[noreturn]] void ThrowUnreadable(const std::string& why) {
  throw std::runtime_error("The model cannot be read: " + why);
}

struct Chunk {
  std::uint32_t Type;
  std::string_view Content;
};

// Returns the next chunk and removes it from the bytes.
Chunk TakeChunk(std::string_view& bytes) {
  if (bytes.size() < CHUNK_HEADER) ThrowUnreadable("a chunk is missing.");
  const auto length = ReadAt<std::uint32_t>(bytes.data()), type = ReadAt<std::uint32_t>(bytes.data() + 4);
  if (length > bytes.size() - CHUNK_HEADER) ThrowUnreadable("the file is incomplete.");
  const Chunk chunk{type, bytes.substr(CHUNK_HEADER, length)};
  bytes.remove_prefix(CHUNK_HEADER + length);
  return chunk;
}

struct NumberType {
  std::uint32_t Type;
  std::size_t Size;
  float MaxValue;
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
  if (found == std::end(COMPONENTS)) ThrowUnreadable("unknown type of numbers.");
  return *found;
}

// Converts a stored number. Integers of a normalised accessor stand for ratios from 0 to 1, or -1 to 1 if signed.
float ValueOf(float stored, const GltfAccessor& accessor, const NumberType& type) {
  return accessor.Normalized && type.Type != FLOAT ? std::max(stored / type.MaxValue, -1.0f) : stored;
}

std::size_t ComponentCountOf(const std::string& type) {
  for (const auto& [name, count] : {std::pair("SCALAR", 1), {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT4", 16}})
    if (type == name) return static_cast<std::size_t>(count);
  ThrowUnreadable("unknown type of an accessor.");
}

// Reads unsigned integers, which are stored in 1, 2 or 4 bytes each.
template <class T>
void ReadIntegers(const auto& entries, std::vector<std::uint32_t>& numbers) {
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = ReadAt<T>(entries[i]);
}

void ReadIntegers(const auto& entries, std::size_t size, std::vector<std::uint32_t>& numbers) {
  switch (size) {
    case 1: return ReadIntegers<std::uint8_t>(entries, numbers);
    case 2: return ReadIntegers<std::uint16_t>(entries, numbers);
    default: return ReadIntegers<std::uint32_t>(entries, numbers);
  }
}

}  // namespace

std::vector<std::uint32_t> SequentialIndices(std::size_t count) {
  std::vector<std::uint32_t> numbers(count);
  std::iota(numbers.begin(), numbers.end(), 0u);
  return numbers;
}

GlbFile::GlbFile(BytesPtr bytes) : _bytes(std::move(bytes)) {
  std::string_view remaining = *_bytes;
  if (remaining.size() < HEADER || ReadAt<std::uint32_t>(remaining.data()) != MAGIC)
    ThrowUnreadable("it is not a binary glTF file.");
  if (ReadAt<std::uint32_t>(remaining.data() + 4) != VERSION) ThrowUnreadable("unsupported version of glTF.");
  remaining.remove_prefix(HEADER);
  const Chunk description = TakeChunk(remaining);
  if (description.Type != JSON_CHUNK) ThrowUnreadable("the JSON is missing.");
  Description = FromJson<GltfDescription>(description.Content);
  if (remaining.size() >= CHUNK_HEADER)
    if (const Chunk binary = TakeChunk(remaining); binary.Type == BINARY_CHUNK) _binaryChunk = binary.Content;
}

std::size_t GlbFile::MaxVertices() const {
  const auto isCompressed = [](const auto& part) { return part.Extensions.Compressed.has_value(); };
  const bool hasCompressed = std::ranges::any_of(Description.BufferViews, isCompressed) ||
                             std::ranges::any_of(Description.Meshes, [&](const GltfMesh& mesh) {
                               return std::ranges::any_of(mesh.Primitives, isCompressed);
                             });
  return std::max(MIN_VERTEX_LIMIT, _bytes->size() * (hasCompressed ? MAX_COMPRESSION : 1));
}

std::string_view GlbFile::BytesOf(std::uint32_t bufferView) const {
  const GltfBufferView& view = EntryOf(Description.BufferViews, bufferView);
  const auto bytesOf = [this](const auto& view) {
    if (view.Buffer != 0 || EntryOf(Description.Buffers, 0).Uri) ThrowUnreadable("it refers to another file.");
    if (std::uint64_t{view.ByteOffset} + view.ByteLength > _binaryChunk.size())
      ThrowUnreadable("a buffer view ends after the end of the file.");
    return _binaryChunk.substr(view.ByteOffset, view.ByteLength);
  };
  const auto& compressedView = view.Extensions.Compressed;
  if (!compressedView) return bytesOf(view);
  const auto [decompressedView, isNew] = _decompressedViews.try_emplace(bufferView);
  if (isNew) {
    _decompressedBytes += std::size_t{compressedView->Count} * compressedView->ByteStride;
    if (_decompressedBytes > std::max(MIN_BYTE_LIMIT, MAX_COMPRESSION * _bytes->size()))
      ThrowUnreadable("there is too much compressed data.");
    decompressedView->second = DecompressView(bytesOf(*compressedView), *compressedView);
  }
  return decompressedView->second;
}

bool GlbFile::HasData(std::uint32_t index) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  return accessor.BufferView || accessor.Sparse;
}

GlbFile::Entries GlbFile::Find(std::uint32_t bufferView, std::uint32_t offset, std::uint32_t count,
                               std::size_t size) const {
  const std::string_view bytes = BytesOf(bufferView);
  const std::uint32_t definedStride = Description.BufferViews[bufferView].ByteStride;
  const std::size_t stride = definedStride == 0 ? size : definedStride;
  if (count == 0) return {bytes.data(), stride};
  if (std::uint64_t{offset} + (count - 1) * std::uint64_t{stride} + size > bytes.size())
    ThrowUnreadable("an accessor ends after the end of its buffer view.");
  return {bytes.data() + offset, stride};
}

std::vector<std::uint32_t> GlbFile::SparseIndices(const GltfAccessor& accessor) const {
  if (!accessor.Sparse) return {};
  const auto& [view, offset, type] = accessor.Sparse->Indices;
  const std::size_t size = ComponentOf(type).Size;
  const Entries entries = Find(view, offset, accessor.Sparse->Count, size);
  std::vector<std::uint32_t> indices(accessor.Sparse->Count);
  ReadIntegers(entries, size, indices);
  return indices;
}

std::vector<std::uint32_t> GlbFile::ReadIndices(std::uint32_t index) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  const std::size_t size = ComponentOf(accessor.ComponentType).Size;
  std::vector<std::uint32_t> indices(accessor.Count);
  if (accessor.BufferView)
    ReadIntegers(Find(*accessor.BufferView, accessor.ByteOffset, accessor.Count, size), size, indices);
  if (!accessor.Sparse) return indices;
  const std::vector<std::uint32_t> sparseIndices = SparseIndices(accessor);
  std::vector<std::uint32_t> sparseValues(sparseIndices.size());
  ReadIntegers(
      Find(accessor.Sparse->Values.BufferView, accessor.Sparse->Values.ByteOffset, accessor.Sparse->Count, size), size,
      sparseValues);
  for (std::size_t i = 0; i < sparseIndices.size(); ++i)
    if (sparseIndices[i] < indices.size()) indices[sparseIndices[i]] = sparseValues[i];
  return indices;
}

template <class TargetOf>
void GlbFile::Read(const GltfAccessor& accessor, const std::vector<std::uint32_t>& indices, std::size_t maxComponents,
                   TargetOf targetOf) const {
  if (!indices.empty() && indices.back() >= accessor.Count) ThrowUnreadable("an accessor has too few entries.");
  const NumberType& number = ComponentOf(accessor.ComponentType);
  const std::size_t componentCount = ComponentCountOf(accessor.Type), entrySize = componentCount * number.Size;
  if (componentCount > maxComponents) ThrowUnreadable("unexpected type of an accessor.");
  Entries entries{}, sparseEntries{};
  if (accessor.BufferView) entries = Find(*accessor.BufferView, accessor.ByteOffset, accessor.Count, entrySize);
  const std::vector<std::uint32_t> sparseIndices = SparseIndices(accessor);
  if (accessor.Sparse)
    sparseEntries =
        Find(accessor.Sparse->Values.BufferView, accessor.Sparse->Values.ByteOffset, accessor.Sparse->Count, entrySize);
  auto nextSparse = sparseIndices.begin();
  for (std::size_t i = 0; i < indices.size(); ++i) {
    const char* entry = accessor.BufferView ? entries[indices[i]] : nullptr;
    while (nextSparse != sparseIndices.end() && *nextSparse < indices[i]) ++nextSparse;
    if (nextSparse != sparseIndices.end() && *nextSparse == indices[i])
      entry = sparseEntries[static_cast<std::size_t>(nextSparse - sparseIndices.begin())];
    float* target = targetOf(i);
    if (!entry)
      std::fill_n(target, componentCount, 0.0f);
    else if (accessor.ComponentType == FLOAT)
      std::memcpy(target, entry, entrySize);
    else
      for (std::size_t c = 0; c < componentCount; ++c)
        target[c] = ValueOf(number.Read(entry + c * number.Size), accessor, number);
  }
}

std::vector<Vector4> GlbFile::ReadVectors(std::uint32_t index, const std::vector<std::uint32_t>& indices,
                                          const Vector4& defaults) const {
  std::vector<Vector4> vectors(indices.size(), defaults);
  Read(EntryOf(Description.Accessors, index), indices, 4, [&](std::size_t entry) { return &vectors[entry][0]; });
  return vectors;
}

void GlbFile::Interpret(std::uint32_t index, std::vector<Vector4>& values, const Vector4& defaults) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  const NumberType& number = ComponentOf(accessor.ComponentType);
  const auto components = static_cast<int>(ComponentCountOf(accessor.Type));
  for (Vector4& vector : values)
    for (int c = 0; c < Vector4::length(); ++c)
      vector[c] = c < components ? ValueOf(vector[c], accessor, number) : defaults[c];
}

std::vector<Matrix4> GlbFile::ReadMatrices(std::uint32_t index, std::size_t count) const {
  std::vector<Matrix4> matrices(count, Matrix4(1));
  Read(EntryOf(Description.Accessors, index), SequentialIndices(count), 16,
       [&](std::size_t entry) { return &matrices[entry][0][0]; });
  return matrices;
}

}  // namespace plom
