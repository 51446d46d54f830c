/*
 * Answers questions about records from the backend: whether a node has a real texture or texture
 * regions, which side of its triangles to cull, and which parts its composite id has.
 */
#include "BimRecords.h"

namespace plom {
namespace {

constexpr char COMPOSITE_ID_DELIMITER = '|';
constexpr int MAX_PLACEHOLDER_SIZE = 32;  // pixels; some servers send a small blank image for nodes without a texture

}  // namespace

// An image of 32 pixels still counts as a placeholder, one of 33 as a texture.
bool BimNodeMetadataViewModel::HasTexture() const {
  return TextureDefinitions && TextureDefinitions->Image && TextureDefinitions->Image->Size > MAX_PLACEHOLDER_SIZE;
}

bool BimNodeMetadataViewModel::HasRegions() const {
  return MaterialDefinitions && MaterialDefinitions->VertexRegions && TextureDefinitions && TextureDefinitions->Image;
}

int BimNodeMetadataViewModel::GetCullType() const {
  if (NodeType == BimNodeType::I3sMesh) {
    const std::string cullFace = MaterialDefinitions ? MaterialDefinitions->CullFace : "";
    return cullFace == "front" ? 1 : cullFace == "back" ? 2 : 0;
  }
  // The cast relies on the order Off, Front, Back, which gives 0, 1 and 2.
  switch (CullMode) {
    case CullModeViewModel::Off:
    case CullModeViewModel::Front:
    case CullModeViewModel::Back: return static_cast<int>(CullMode);
  }
  throw std::out_of_range(Format("There is no cull mode {0}.", CullMode));
}

BimNodeViewModel::IdParts BimNodeViewModel::ParseCompositeId(std::string_view compositeId) {
  if (compositeId.empty()) throw std::invalid_argument("compositeId");
  auto idParts = Split(compositeId, COMPOSITE_ID_DELIMITER);
  // Empty parts do not count: with a valid Guid G, "G||a|b|c" is accepted, but "G|a||b" has only
  // three parts and throws. Parts after the fourth are ignored.
  std::erase(idParts, "");
  const auto sourceId = idParts.size() < 4 ? std::nullopt : Guid::Parse(idParts[0]);
  if (!sourceId) throw std::invalid_argument("Can't parse node composite id " + std::string(compositeId));
  return {*sourceId, idParts[1], idParts[2], idParts[3]};
}

}  // namespace plom
