#include "GlbFile.h"

#include "BinConverter.h"

namespace plom {
namespace {

constexpr std::size_t HEADER = 12, CHUNK_HEADER = 8;
constexpr std::uint32_t MAGIC = 0x46546C67, VERSION = 2, JSON_CHUNK = 0x4E4F534A, BINARY_CHUNK = 0x004E4942;

// Those that are understood, and those of pictures, without which a model stands all the same.
constexpr std::string_view HARMLESS_EXTENSIONS[] = {"KHR_texture_transform", "KHR_mesh_quantization",
                                                    "EXT_texture_webp", "KHR_texture_basisu"};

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

// One number as the file stores it; whole ones may stand for shares of their range.
template <class T>
float Number(const char* bytes, bool isNormalized) {
  const auto value = static_cast<float>(ReadAt<T>(bytes));
  if (!isNormalized || std::is_floating_point_v<T>) return value;
  return std::max(value / static_cast<float>(std::numeric_limits<T>::max()), -1.0f);
}

struct NumberType {
  std::uint32_t Type;
  std::size_t Size;
  float (*Read)(const char* bytes, bool isNormalized);
};
constexpr NumberType COMPONENTS[] = {{5120, 1, &Number<std::int8_t>},   {5121, 1, &Number<std::uint8_t>},
                                     {5122, 2, &Number<std::int16_t>},  {5123, 2, &Number<std::uint16_t>},
                                     {5125, 4, &Number<std::uint32_t>}, {5126, 4, &Number<float>}};

const NumberType& ComponentOf(const GltfAccessor& accessor) {
  const auto* found = std::ranges::find(COMPONENTS, accessor.ComponentType, &NumberType::Type);
  if (found == std::end(COMPONENTS)) Refuse("its numbers are of an unknown type.");
  return *found;
}

std::size_t ComponentCountOf(const std::string& type) {
  for (const auto& [name, count] : {std::pair("SCALAR", 1), {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}})
    if (type == name) return static_cast<std::size_t>(count);
  Refuse("it has numbers in groups of an unknown kind.");
}

}  // namespace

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
  for (const std::string& extension : Description.ExtensionsRequired)
    if (!extension.starts_with("KHR_materials_") && std::ranges::count(HARMLESS_EXTENSIONS, extension) == 0)
      Refuse("it needs the extension " + extension + ".");
}

std::string_view GlbFile::BytesOf(std::uint32_t bufferView) const {
  const GltfBufferView& view = EntryOf(Description.BufferViews, bufferView);
  if (view.Buffer != 0 || EntryOf(Description.Buffers, 0).Uri) Refuse("a part of it lies in another file.");
  if (std::uint64_t{view.ByteOffset} + view.ByteLength > _binary.size()) Refuse("a part lies behind its end.");
  return _binary.substr(view.ByteOffset, view.ByteLength);
}

GlbFile::Entries GlbFile::Find(const GltfAccessor& accessor) const {
  if (!accessor.BufferView || accessor.Sparse) Refuse("it has sparse numbers.");
  const std::string_view bytes = BytesOf(*accessor.BufferView);
  const std::size_t components = ComponentCountOf(accessor.Type), size = components * ComponentOf(accessor).Size;
  const std::uint32_t wanted = Description.BufferViews[*accessor.BufferView].ByteStride;
  const std::size_t stride = wanted == 0 ? size : wanted;
  if (accessor.Count > 0 &&
      std::uint64_t{accessor.ByteOffset} + (accessor.Count - 1) * std::uint64_t{stride} + size > bytes.size())
    Refuse("its numbers end too early.");
  return {bytes.data() + (accessor.Count > 0 ? accessor.ByteOffset : 0), stride, components};
}

std::vector<std::uint32_t> GlbFile::ReadIndices(std::uint32_t index) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  const Entries entries = Find(accessor);
  std::vector<std::uint32_t> indices(accessor.Count);
  const auto read = [&]<class T>(T) {
    for (std::size_t i = 0; i < indices.size(); ++i) indices[i] = ReadAt<T>(entries.Start + i * entries.Stride);
  };
  switch (ComponentOf(accessor).Size) {
    case 1: read(std::uint8_t()); break;
    case 2: read(std::uint16_t()); break;
    default: read(std::uint32_t());
  }
  return indices;
}

std::vector<Vector4> GlbFile::ReadVectors(std::uint32_t index, const std::vector<std::uint32_t>& chosen,
                                          const Vector4& otherwise) const {
  const GltfAccessor& accessor = EntryOf(Description.Accessors, index);
  if (!chosen.empty() && chosen.back() >= accessor.Count) Refuse("some vertices lack what others have.");
  const Entries entries = Find(accessor);
  const NumberType& component = ComponentOf(accessor);
  std::vector<Vector4> vectors(chosen.size(), otherwise);
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    const char* entry = entries.Start + chosen[i] * entries.Stride;
    for (std::size_t c = 0; c < entries.ComponentCount; ++c)
      vectors[i][static_cast<int>(c)] = component.Read(entry + c * component.Size, accessor.Normalized);
  }
  return vectors;
}

}  // namespace plom
