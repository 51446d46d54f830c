/*
 * Gives surfaces of the same appearance one shared material. GetMaterialForModel() reduces a node
 * and a description to a key, looks it up in a map of weak pointers, and on a miss copies the
 * template and sets shader, tint, parameters and textures. The map does not keep materials alive:
 * they live as long as a caller holds them. ChangeShadingMode() changes the living materials in
 * place, so their holders need not fetch new ones. Nothing here locks the map, so calls must not
 * overlap.
 */
#include "BimModelsMaterialsManager.h"

namespace plom {
namespace {

constexpr const char* GLOBAL_OCCLUSION_KEYWORD = "IGNORE_GLOBAL_OCCLUSION";

// The result refers to an element of `modes`, so the vector must outlive it and stay unchanged. If
// a type has several entries, the first one counts.
const BimModelShadingMode& FindShadingMode(const std::vector<BimModelShadingMode>& modes, SurfaceShadingType type) {
  const auto found = std::ranges::find(modes, type, &BimModelShadingMode::ShadingType);
  if (found == modes.end()) throw std::invalid_argument(Format("There is no shading mode {0} for models.", type));
  return *found;
}

// Sets how the surface reflects light. If all parameters have their default values, the shader's defaults stay.
void SetMaterialParameters(const MaterialParameters& parameters, Material& material) {
  if (parameters == MaterialParameters()) return;
  // One changed parameter is enough to write all five values: a Metallic of 0.5 alone also sets
  // _Roughness to 1 and _Cutoff to 0.
  material.SetFloat("_Metallic", parameters.Metallic);
  material.SetFloat("_Roughness", parameters.Roughness);
  material.SetFloat("_Glossiness", parameters.Glossiness);
  material.SetFloat("_BumpScale", parameters.BumpScale);
  material.SetFloat("_Cutoff", parameters.AlphaCutoff);
  if (parameters.IsDoubleSided) material.SetFloat("_CullMode", 0);
  if (parameters.EmissiveColour == std::array<float, 3>{}) return;
  material.SetColour("_EmissionColor",
                     {parameters.EmissiveColour[0], parameters.EmissiveColour[1], parameters.EmissiveColour[2], 1});
  material.EnableKeyword("_EMISSION");
}

void SetTextureMaps(const MaterialDescription& description, Material& material) {
  // The rows must stay in the order of TextureMapType, because its values are the indices of
  // TextureMaps. An empty keyword means that none is enabled.
  constexpr std::pair<const char*, const char*> NAMES_AND_KEYWORDS[TEXTURE_MAP_COUNT] = {
      {"_MainTex", ""},
      {"_MetallicGlossMap", "_METALLICGLOSSMAP"},
      {"_SpecGlossMap", "_SPECGLOSSMAP"},
      {"_BumpMap", "_NORMALMAP"},
      {"_OcclusionMap", "_OCCLUSION"},
      {"_EmissionMap", ""}};
  for (std::size_t i = 0; i < TEXTURE_MAP_COUNT; ++i) {
    const auto& [texture, scaleAndOffset, rotation] = description.TextureMaps[i];
    if (!texture) continue;
    const std::string propertyName = NAMES_AND_KEYWORDS[i].first, keyword = NAMES_AND_KEYWORDS[i].second;
    material.SetTexture(propertyName, texture);
    if (!keyword.empty()) material.EnableKeyword(keyword);
    if (scaleAndOffset != TextureMap().ScaleAndOffset) {
      material.SetTextureScale(propertyName, {scaleAndOffset[0], scaleAndOffset[1]});
      material.SetTextureOffset(propertyName, {scaleAndOffset[2], scaleAndOffset[3]});
    }
    if (rotation == 0) continue;
    // The four numbers form a 2x2 rotation matrix. A quarter turn gives about (0, 1, -1, 0).
    const float cosine = std::cos(rotation), sine = std::sin(rotation);
    material.SetVector(propertyName + "Rotation", {cosine, sine, -sine, cosine});
    material.EnableKeyword("_UV_ROTATION");
  }
}

}  // namespace

// Returns a texture with white lines along its left and lower side. When it is repeated, the lines form a grid.
const TexturePtr& GridTexture() {
  static const TexturePtr gridTexture = [] {
    constexpr int CELL_SIDE = 64, LINE_WIDTH = 2;  // pixels
    Image image(CELL_SIDE, CELL_SIDE);
    // Two sides are enough, because the next cell supplies the line on the other two. Lines on all
    // four sides would be 4 pixels wide where cells meet.
    for (int y = 0; y < CELL_SIDE; ++y)
      for (int x = 0; x < CELL_SIDE; ++x)
        if (x < LINE_WIDTH || y < LINE_WIDTH) image.SetPixel(x, y, WHITE);
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  }();
  return gridTexture;
}

std::vector<BimModelShadingMode> DefaultShadingModes() {
  return {{SurfaceShadingType::Plain, "Custom/TransparentSetting"},
          {SurfaceShadingType::Wireframe, "Wireframe"},
          {SurfaceShadingType::Grid, "Pattern", "_PatternTexture", GridTexture()},
          {SurfaceShadingType::EdgeOutlines, "EdgeOutlines"}};
}

BimModelsMaterialsManager::BimModelsMaterialsManager(Material materialTemplate,
                                                     std::vector<BimModelShadingMode> shadingModes)
    : _materialTemplate(std::move(materialTemplate)),
      _shadingModes(std::move(shadingModes)),
      _currentShadingMode(&FindShadingMode(_shadingModes, SurfaceShadingType::Plain)) {
  // Looks up each type once for the exception, so that a missing mode is found here and not when
  // the user selects it.
  for (const auto& type : EnumEntries<SurfaceShadingType>()) FindShadingMode(_shadingModes, type.Value);
}

// The key must cover everything from the node and the description that GetMaterialForModel() puts
// into a material. Otherwise, surfaces that look different would share one.
BimModelsMaterialsManager::MaterialKey BimModelsMaterialsManager::MaterialKeyOf(
    const BimNodeViewModel& node, const MaterialDescription& description) {
  const auto [r, g, b, a] = description.Tint;
  MaterialKey materialKey{node.ShowFullModel, {}, {r, g, b, a}, description.Parameters, description.IsTransparent};
  if (node.Metadata) materialKey.CullType = node.Metadata->GetCullType();
  // A map without a texture keeps the default key even if it has a scale or rotation, since
  // SetTextureMaps() ignores it, too.
  for (std::size_t i = 0; i < TEXTURE_MAP_COUNT; ++i)
    if (const auto& [texture, scaleAndOffset, rotation] = description.TextureMaps[i]; texture)
      materialKey.TextureMaps[i] = {texture->UniqueId(), scaleAndOffset, rotation};
  return materialKey;
}

MaterialPtr BimModelsMaterialsManager::GetMaterialForModel(const BimNodeViewModel& node,
                                                           const MaterialDescription& description) {
  const MaterialKey materialKey = MaterialKeyOf(node, description);
  // Creates an empty entry for a new key. An empty and an expired pointer both fail to lock, so
  // both lead to a new material.
  std::weak_ptr<Material>& cachedMaterial = _createdMaterials[materialKey];
  if (MaterialPtr material = cachedMaterial.lock()) return material;

  const auto material = std::make_shared<Material>(_materialTemplate);
  cachedMaterial = material;
  ApplyShading(*material);
  material->SetMainColour(description.Tint);
  SetMaterialParameters(description.Parameters, *material);
  SetTextureMaps(description, *material);
  if (description.IsTransparent) material->SetRenderQueue(material->RenderQueue() + 1);
  if (node.ShowFullModel) material->EnableKeyword(GLOBAL_OCCLUSION_KEYWORD);
  // Without metadata, CullType is empty and the template's value stays.
  if (materialKey.CullType) material->SetFloat("_Cull", static_cast<float>(*materialKey.CullType));
  RemoveUnusedMaterials();
  return material;
}

void BimModelsMaterialsManager::ApplyShading(Material& material) const {
  material.SetShader(_currentShadingMode->Shader);
  if (!_currentShadingMode->TextureName.empty())
    material.SetTexture(_currentShadingMode->TextureName, _currentShadingMode->Texture);
}

// Doubling the threshold keeps full scans rare. If 20 of 64 entries are still in use, the next
// scan comes at 41 entries; if all 64 are, at 129.
void BimModelsMaterialsManager::RemoveUnusedMaterials() {
  if (_createdMaterials.size() < _cleanupThreshold) return;
  std::erase_if(_createdMaterials, [](const auto& entry) { return entry.second.expired(); });
  _cleanupThreshold = 2 * _createdMaterials.size() + 1;
}

void BimModelsMaterialsManager::ChangeShadingMode(SurfaceShadingType newShadingMode) {
  // Throws before anything changes if the mode is missing. Materials created later use the new
  // mode as well.
  _currentShadingMode = &FindShadingMode(_shadingModes, newShadingMode);
  for (const auto& [materialKey, weakMaterial] : _createdMaterials)
    if (const MaterialPtr material = weakMaterial.lock()) ApplyShading(*material);
}

}  // namespace plom
