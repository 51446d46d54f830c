/*
 * Opens a binary glTF file in memory and turns its accessors into indices, vectors and matrices.
 * The constructor checks the header, parses the JSON chunk into Description and keeps a view of
 * the binary chunk. A read then goes from accessor to buffer view to bytes: BytesOfBufferView()
 * finds the bytes and unpacks them if necessary, FindAccessorEntries() checks the range, and the
 * readers convert the entries and put sparse ones in their place. Views of bytes point into the
 * file or into the cache of unpacked views, so they must not outlive the GlbFile.
 */
#include "GlbFile.h"

#include <numeric>

#include "BinConverter.h"
#include "GlbDecompression.h"

namespace plom {
namespace {

constexpr std::size_t HEADER_SIZE = 12, CHUNK_HEADER_SIZE = 8;
constexpr std::uint32_t GLTF_MAGIC = 0x46546C67, VERSION = 2, JSON_CHUNK = 0x4E4F534A, BINARY_CHUNK = 0x004E4942;
// A model may have one vertex for each byte of its file. If the file is compressed, it may have MAX_COMPRESSION_RATIO
// vertices and decompressed bytes for each byte. Small files may always have MIN_VERTEX_LIMIT vertices and
// MIN_BYTE_LIMIT bytes, because they can have many copies of a shape, for example in different colours.
constexpr std::size_t MAX_COMPRESSION_RATIO = 16, MIN_VERTEX_LIMIT = 1'000'000, MIN_BYTE_LIMIT = 16 * MIN_VERTEX_LIMIT;

[[noreturn]] void ThrowUnreadable(const std::string& reason) {
  throw std::runtime_error("The model cannot be read: " + reason);
}

struct Chunk {
  std::uint32_t Type;
  std::string_view Content;
};

// Returns the next chunk and removes it from the bytes.
Chunk TakeChunk(std::string_view& bytes) {
  // Both header values are read without further checks, so all eight bytes must be there.
  if (bytes.size() < CHUNK_HEADER_SIZE) ThrowUnreadable("a chunk is missing.");
  const auto chunkLength = ReadValueAt<std::uint32_t>(bytes.data()),
             type = ReadValueAt<std::uint32_t>(bytes.data() + 4);
  // The subtraction cannot wrap because of the check above. With 20 bytes left, a chunk may have
  // at most 12 bytes of content.
  if (chunkLength > bytes.size() - CHUNK_HEADER_SIZE) ThrowUnreadable("the file is incomplete.");
  const Chunk chunk{type, bytes.substr(CHUNK_HEADER_SIZE, chunkLength)};
  bytes.remove_prefix(CHUNK_HEADER_SIZE + chunkLength);
  return chunk;
}

// Describes how to read one component type. Read is a plain function pointer, so the same loop can
// handle each type in the table.
struct NumberType {
  std::uint32_t ComponentType;
  std::size_t Size;
  float MaxValue;
  float (*Read)(const char* bytes);
};
// MaxValue is the divisor for normalised integers, such as 127 for int8_t and 255 for uint8_t.
// Read returns a float, which cannot hold each integer above 16,777,216 exactly; vertex indices
// therefore go through ReadIntegers() instead.
template <class T>
constexpr NumberType NumberTypeOf(std::uint32_t type) {
  return {type, sizeof(T), static_cast<float>(std::numeric_limits<T>::max()),
          [](const char* bytes) { return static_cast<float>(ReadValueAt<T>(bytes)); }};
}
constexpr std::uint32_t FLOAT_TYPE = 5126;
constexpr NumberType NUMBER_TYPES[] = {NumberTypeOf<std::int8_t>(5120),   NumberTypeOf<std::uint8_t>(5121),
                                       NumberTypeOf<std::int16_t>(5122),  NumberTypeOf<std::uint16_t>(5123),
                                       NumberTypeOf<std::uint32_t>(5125), NumberTypeOf<float>(FLOAT_TYPE)};

const NumberType& FindNumberType(std::uint32_t type) {
  const auto* found = std::ranges::find(NUMBER_TYPES, type, &NumberType::ComponentType);
  if (found == std::end(NUMBER_TYPES)) ThrowUnreadable("unknown type of numbers.");
  return *found;
}

// Converts a stored number. Integers of a normalised accessor stand for ratios from 0 to 1, or -1 to 1 if signed.
float ConvertNumber(float storedNumber, const GltfAccessor& accessor, const NumberType& type) {
  // Signed types reach one step further below zero than above: an int8_t of -128 gives -1.008,
  // which is raised to -1. An unsigned 51 of 255 gives 0.2. Floats stay as they are, even if the
  // accessor is marked as normalised.
  return accessor.Normalized && type.ComponentType != FLOAT_TYPE ? std::max(storedNumber / type.MaxValue, -1.0f)
                                                                 : storedNumber;
}

std::size_t ComponentCountOf(const std::string& type) {
  // Other types, such as MAT2 and MAT3, are rejected below.
  for (const auto& [typeName, componentCount] :
       {std::pair("SCALAR", 1), {"VEC2", 2}, {"VEC3", 3}, {"VEC4", 4}, {"MAT4", 16}})
    if (type == typeName) return static_cast<std::size_t>(componentCount);
  ThrowUnreadable("unknown type of an accessor.");
}

// Reads unsigned integers, which are stored in 1, 2 or 4 bytes each.
template <class T>
void ReadIntegers(const auto& entries, std::vector<std::uint32_t>& numbers) {
  // The size of `numbers` decides how many entries are read, so callers must first give it the
  // count that FindAccessorEntries() has checked.
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = ReadValueAt<T>(entries[i]);
}

void ReadIntegers(const auto& entries, std::size_t integerSize, std::vector<std::uint32_t>& numbers) {
  // The sizes come from NUMBER_TYPES, which has only 1, 2 and 4, so the default case means 4
  // bytes.
  switch (integerSize) {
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
  // Uses the member, because the parameter has already been moved from.
  std::string_view remainingBytes = *_bytes;
  if (remainingBytes.size() < HEADER_SIZE || ReadValueAt<std::uint32_t>(remainingBytes.data()) != GLTF_MAGIC)
    ThrowUnreadable("it is not a binary glTF file.");
  if (ReadValueAt<std::uint32_t>(remainingBytes.data() + 4) != VERSION) ThrowUnreadable("unsupported version of glTF.");
  remainingBytes.remove_prefix(HEADER_SIZE);
  const Chunk jsonChunk = TakeChunk(remainingBytes);
  if (jsonChunk.Type != JSON_CHUNK) ThrowUnreadable("the JSON is missing.");
  Description = FromJson<GltfDescription>(jsonChunk.Content);
  // The binary chunk is optional. Without it _binaryChunk stays empty, and a buffer view with a
  // length above 0 throws when it is read. Fewer than eight remaining bytes are ignored, as is a
  // second chunk of another type.
  if (remainingBytes.size() >= CHUNK_HEADER_SIZE)
    if (const Chunk nextChunk = TakeChunk(remainingBytes); nextChunk.Type == BINARY_CHUNK)
      _binaryChunk = nextChunk.Content;
}

std::size_t GlbFile::MaxVertices() const {
  // Works for buffer views and primitives, because both have a member Extensions.Compressed.
  const auto isCompressed = [](const auto& part) { return part.Extensions.Compressed.has_value(); };
  const bool hasCompressedParts = std::ranges::any_of(Description.BufferViews, isCompressed) ||
                                  std::ranges::any_of(Description.Meshes, [&](const GltfMesh& mesh) {
                                    return std::ranges::any_of(mesh.Primitives, isCompressed);
                                  });
  // For example, a file of 2,000,000 bytes may have 2,000,000 vertices, or 32,000,000 if a part is
  // compressed. A file of 500,000 bytes may have 1,000,000 or 8,000,000.
  return std::max(MIN_VERTEX_LIMIT, _bytes->size() * (hasCompressedParts ? MAX_COMPRESSION_RATIO : 1));
}

std::string_view GlbFile::BytesOfBufferView(std::uint32_t bufferView) const {
  const GltfBufferView& view = EntryAt(Description.BufferViews, bufferView);
  // Accepts a plain view or its compressed description, because both name a buffer, an offset and
  // a length. Only buffer 0 without a URI is the binary chunk of this file.
  const auto storedBytesOf = [this](const auto& view) {
    if (view.Buffer != 0 || EntryAt(Description.Buffers, 0).Uri) ThrowUnreadable("it refers to another file.");
    // Added in 64 bits: in 32 bits, an offset of 4,294,967,295 and a length of 2 would wrap to 1
    // and pass the check.
    if (std::uint64_t{view.ByteOffset} + view.ByteLength > _binaryChunk.size())
      ThrowUnreadable("a buffer view ends after the end of the file.");
    return _binaryChunk.substr(view.ByteOffset, view.ByteLength);
  };
  const auto& compressedView = view.Extensions.Compressed;
  if (!compressedView) return storedBytesOf(view);
  // Entries of a std::map keep their address when others are added, so views returned earlier stay
  // valid. This const method changes the cache, so simultaneous calls from several threads need a
  // lock.
  const auto [decompressedView, isNewView] = _decompressedViews.try_emplace(bufferView);
  if (isNewView) {
    // The sum covers all unpacked views of the file and is checked before memory is allocated for
    // the next one. A file of 3,000,000 bytes may unpack to 48,000,000.
    _decompressedByteCount += std::uint64_t{compressedView->Count} * compressedView->ByteStride;
    if (_decompressedByteCount > std::max(MIN_BYTE_LIMIT, MAX_COMPRESSION_RATIO * _bytes->size()))
      ThrowUnreadable("there is too much compressed data.");
    decompressedView->second = DecompressBufferView(storedBytesOf(*compressedView), *compressedView);
  }
  return decompressedView->second;
}

bool GlbFile::HasAccessorData(std::uint32_t accessorIndex) const {
  const GltfAccessor& accessor = EntryAt(Description.Accessors, accessorIndex);
  // Sparse data is enough without a buffer view: entries that it does not replace are read as
  // zeros.
  return accessor.BufferView || accessor.Sparse;
}

GlbFile::AccessorEntries GlbFile::FindAccessorEntries(std::uint32_t bufferView, std::uint32_t offset,
                                                      std::uint32_t count, std::size_t entrySize) const {
  const std::string_view viewBytes = BytesOfBufferView(bufferView);
  // BytesOfBufferView() has already checked this index. A stride of 0 means that the entries
  // follow each other without gaps.
  const std::uint32_t storedStride = Description.BufferViews[bufferView].ByteStride;
  const std::size_t stride = storedStride == 0 ? entrySize : storedStride;
  // Must come before the range check, where count - 1 would wrap for a count of 0.
  if (count == 0) return {viewBytes.data(), stride};
  // The last entry needs only its own size, not a full stride. Three entries of 12 bytes with
  // stride 24 and offset 12 end at 12 + 48 + 12 = 72.
  if (std::uint64_t{offset} + (count - 1) * std::uint64_t{stride} + entrySize > viewBytes.size())
    ThrowUnreadable("an accessor ends after the end of its buffer view.");
  return {viewBytes.data() + offset, stride};
}

std::vector<std::uint32_t> GlbFile::ReadSparseIndices(const GltfAccessor& accessor) const {
  if (!accessor.Sparse) return {};
  // The names are bound in the order in which GltfSparseIndices declares its members, so that
  // order must not change.
  const auto& [view, offset, type] = accessor.Sparse->Indices;
  const std::size_t integerSize = FindNumberType(type).Size;
  const AccessorEntries entries = FindAccessorEntries(view, offset, accessor.Sparse->Count, integerSize);
  std::vector<std::uint32_t> indices(accessor.Sparse->Count);
  ReadIntegers(entries, integerSize, indices);
  return indices;
}

std::vector<std::uint32_t> GlbFile::ReadIndices(std::uint32_t accessorIndex) const {
  const GltfAccessor& accessor = EntryAt(Description.Accessors, accessorIndex);
  const std::size_t integerSize = FindNumberType(accessor.ComponentType).Size;
  // Starts with zeros, which remain where neither a buffer view nor sparse data gives a value.
  std::vector<std::uint32_t> indices(accessor.Count);
  if (accessor.BufferView)
    ReadIntegers(FindAccessorEntries(*accessor.BufferView, accessor.ByteOffset, accessor.Count, integerSize),
                 integerSize, indices);
  if (!accessor.Sparse) return indices;
  const std::vector<std::uint32_t> sparseIndices = ReadSparseIndices(accessor);
  std::vector<std::uint32_t> sparseValues(sparseIndices.size());
  // The new values have the accessor's own integer type, while their positions have the type given
  // in Sparse->Indices.
  ReadIntegers(FindAccessorEntries(accessor.Sparse->Values.BufferView, accessor.Sparse->Values.ByteOffset,
                                   accessor.Sparse->Count, integerSize),
               integerSize, sparseValues);
  // Positions after the end of the list are skipped. For example, position 1 with value 9 turns 5,
  // 6, 7 into 5, 9, 7.
  for (std::size_t i = 0; i < sparseIndices.size(); ++i)
    if (sparseIndices[i] < indices.size()) indices[sparseIndices[i]] = sparseValues[i];
  return indices;
}

template <class DestinationOf>
void GlbFile::ReadAccessorEntries(const GltfAccessor& accessor, const std::vector<std::uint32_t>& indices,
                                  std::size_t maxComponentCount, DestinationOf destinationOf) const {
  // Checks only the last index, which is the largest because the list is ascending. In an unsorted
  // list, a larger index could get past this check.
  if (!indices.empty() && indices.back() >= accessor.Count) ThrowUnreadable("an accessor has too few entries.");
  const NumberType& numberType = FindNumberType(accessor.ComponentType);
  const std::size_t componentCount = ComponentCountOf(accessor.Type), entrySize = componentCount * numberType.Size;
  // Protects the destination, which has room for maxComponentCount floats per entry.
  if (componentCount > maxComponentCount) ThrowUnreadable("unexpected type of an accessor.");
  AccessorEntries entries{}, sparseEntries{};
  // Checks the range of the whole accessor once, so the loop below needs no check for each entry.
  if (accessor.BufferView)
    entries = FindAccessorEntries(*accessor.BufferView, accessor.ByteOffset, accessor.Count, entrySize);
  const std::vector<std::uint32_t> sparseIndices = ReadSparseIndices(accessor);
  if (accessor.Sparse)
    sparseEntries = FindAccessorEntries(accessor.Sparse->Values.BufferView, accessor.Sparse->Values.ByteOffset,
                                        accessor.Sparse->Count, entrySize);
  // Both lists are ascending, so one pass is enough and this iterator never moves back. With
  // indices 2, 5, 7 and sparse indices 5, 6, entry 2 is read from the buffer view, 5 from sparse
  // entry 0, and 7 from the buffer view again.
  auto nextSparseIndex = sparseIndices.begin();
  for (std::size_t i = 0; i < indices.size(); ++i) {
    const char* storedEntry = accessor.BufferView ? entries[indices[i]] : nullptr;
    while (nextSparseIndex != sparseIndices.end() && *nextSparseIndex < indices[i]) ++nextSparseIndex;
    if (nextSparseIndex != sparseIndices.end() && *nextSparseIndex == indices[i])
      storedEntry = sparseEntries[static_cast<std::size_t>(nextSparseIndex - sparseIndices.begin())];
    float* destination = destinationOf(i);
    // Writes only the accessor's own components; the rest of the destination keeps what the caller
    // put there.
    if (!storedEntry)
      std::fill_n(destination, componentCount, 0.0f);
    else if (accessor.ComponentType == FLOAT_TYPE)
      std::memcpy(destination, storedEntry, entrySize);
    else
      for (std::size_t c = 0; c < componentCount; ++c)
        destination[c] = ConvertNumber(numberType.Read(storedEntry + c * numberType.Size), accessor, numberType);
  }
}

std::vector<Vector4> GlbFile::ReadVectors(std::uint32_t accessorIndex, const std::vector<std::uint32_t>& indices,
                                          const Vector4& defaults) const {
  // The defaults are filled in first and partly overwritten: a VEC3 with defaults 0, 0, 0, 1 keeps
  // 1 as its fourth number.
  std::vector<Vector4> vectors(indices.size(), defaults);
  ReadAccessorEntries(EntryAt(Description.Accessors, accessorIndex), indices, 4,
                      [&](std::size_t entry) { return &vectors[entry][0]; });
  return vectors;
}

void GlbFile::ConvertDecompressedValues(std::uint32_t accessorIndex, std::vector<Vector4>& values,
                                        const Vector4& defaults) const {
  const GltfAccessor& accessor = EntryAt(Description.Accessors, accessorIndex);
  const NumberType& numberType = FindNumberType(accessor.ComponentType);
  const auto componentCount = static_cast<int>(ComponentCountOf(accessor.Type));
  // Call this once for each list, because a second call would divide normalised values again.
  // Components beyond the accessor's type get the defaults, even if the mesh had values for them.
  for (Vector4& vector : values)
    for (int c = 0; c < Vector4::length(); ++c)
      vector[c] = c < componentCount ? ConvertNumber(vector[c], accessor, numberType) : defaults[c];
}

std::vector<Matrix4> GlbFile::ReadMatrices(std::uint32_t accessorIndex, std::size_t count) const {
  std::vector<Matrix4> matrices(count, Matrix4(1));
  // Reads entries 0 to count - 1, so it throws if the accessor has fewer than `count` entries and
  // ignores additional ones.
  ReadAccessorEntries(EntryAt(Description.Accessors, accessorIndex), SequentialIndices(count), 16,
                      [&](std::size_t entry) { return &matrices[entry][0][0]; });
  return matrices;
}

}  // namespace plom
