#include "BimModelsMaterialsManager.h"

namespace plom {
namespace {

constexpr const char* GLOBAL_OCCLUSION_KEYWORD = "IGNORE_GLOBAL_OCCLUSION";

const BimModelShadingMode& ModeOf(const std::vector<BimModelShadingMode>& modes, SurfaceShadingType type) {
  const auto found = std::ranges::find(modes, type, &BimModelShadingMode::ShadingType);
  if (found == modes.end()) throw std::invalid_argument(Format("Models have no look for the shading {0}.", type));
  return *found;
}

// A surface that is plain needs nothing of its own.
void SetFinish(const MaterialParameters& finish, Material& material) {
  if (finish == MaterialParameters()) return;
  material.SetFloat("_Metallic", finish.Metallic);
  material.SetFloat("_Roughness", finish.Roughness);
  material.SetFloat("_Glossiness", finish.Glossiness);
  material.SetFloat("_BumpScale", finish.BumpScale);
  material.SetFloat("_Cutoff", finish.Cutoff);
  if (finish.IsDoubleSided) material.SetFloat("_CullMode", 0);
  if (finish.Emissive == std::array<float, 3>{}) return;
  material.SetColour("_EmissionColor", {finish.Emissive[0], finish.Emissive[1], finish.Emissive[2], 1});
  material.EnableKeyword("_EMISSION");
}

void SetMaps(const MaterialDescription& look, Material& material) {
  constexpr std::pair<const char*, const char*> NAMES_AND_KEYWORDS[TEXTURE_MAP_COUNT] = {
      {"_MainTex", ""},
      {"_MetallicGlossMap", "_METALLICGLOSSMAP"},
      {"_SpecGlossMap", "_SPECGLOSSMAP"},
      {"_BumpMap", "_NORMALMAP"},
      {"_OcclusionMap", "_OCCLUSION"},
      {"_EmissionMap", ""}};
  for (std::size_t i = 0; i < TEXTURE_MAP_COUNT; ++i) {
    const auto& [picture, fit, turn] = look.Maps[i];
    if (!picture) continue;
    const std::string name = NAMES_AND_KEYWORDS[i].first, keyword = NAMES_AND_KEYWORDS[i].second;
    material.SetTexture(name, picture);
    if (!keyword.empty()) material.EnableKeyword(keyword);
    if (fit != TextureMap().Fit) {
      material.SetTextureScale(name, {fit[0], fit[1]});
      material.SetTextureOffset(name, {fit[2], fit[3]});
    }
    if (turn == 0) continue;
    const float cosine = std::cos(turn), sine = std::sin(turn);
    material.SetVector(name + "Rotation", {cosine, sine, -sine, cosine});
    material.EnableKeyword("_UV_ROTATION");
  }
}

}  // namespace

// One repeat: a line along two of its sides.
const TexturePtr& GridTexture() {
  static const TexturePtr grid = [] {
    constexpr int SIDE = 64, LINE = 2;  // pixels
    Image image(SIDE, SIDE);
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x)
        if (x < LINE || y < LINE) image.Set(x, y, WHITE);
    return std::make_shared<Texture>(std::move(image), Texture::Filter::Mipmaps, Texture::Wrap::Repeat);
  }();
  return grid;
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
      _currentMode(&ModeOf(_shadingModes, SurfaceShadingType::Plain)) {
  for (const auto& type : EnumEntries<SurfaceShadingType>()) ModeOf(_shadingModes, type.Value);
}

BimModelsMaterialsManager::Key BimModelsMaterialsManager::KeyOf(const BimNodeViewModel& node,
                                                                const MaterialDescription& look) {
  const auto [r, g, b, a] = look.Tint;
  Key key{node.ShowFullModel, {}, {r, g, b, a}, look.Finish, look.IsTransparent};
  if (node.Metadata) key.Cull = node.Metadata->GetCullType();
  for (std::size_t i = 0; i < TEXTURE_MAP_COUNT; ++i)
    if (const auto& [picture, fit, turn] = look.Maps[i]; picture) key.Maps[i] = {picture->Number(), fit, turn};
  return key;
}

MaterialPtr BimModelsMaterialsManager::GetMaterialForModel(const BimNodeViewModel& node,
                                                           const MaterialDescription& look) {
  const Key key = KeyOf(node, look);
  std::weak_ptr<Material>& known = _createdMaterials[key];
  if (MaterialPtr material = known.lock()) return material;

  const auto material = std::make_shared<Material>(_materialTemplate);
  known = material;
  Shade(*material);
  material->SetMainColour(look.Tint);
  SetFinish(look.Finish, *material);
  SetMaps(look, *material);
  if (look.IsTransparent) material->SetRenderQueue(material->RenderQueue() + 1);
  if (node.ShowFullModel) material->EnableKeyword(GLOBAL_OCCLUSION_KEYWORD);
  if (key.Cull) material->SetFloat("_Cull", static_cast<float>(*key.Cull));
  ForgetUnused();
  return material;
}

void BimModelsMaterialsManager::Shade(Material& material) const {
  material.SetShader(_currentMode->Shader);
  if (!_currentMode->TextureName.empty()) material.SetTexture(_currentMode->TextureName, _currentMode->Texture);
}

void BimModelsMaterialsManager::ForgetUnused() {
  if (_createdMaterials.size() < _cleaningSize) return;
  std::erase_if(_createdMaterials, [](const auto& entry) { return entry.second.expired(); });
  _cleaningSize = 2 * _createdMaterials.size() + 1;
}

void BimModelsMaterialsManager::ChangeShadingMode(SurfaceShadingType newShadingMode) {
  _currentMode = &ModeOf(_shadingModes, newShadingMode);
  for (const auto& [key, created] : _createdMaterials)
    if (const MaterialPtr material = created.lock()) Shade(*material);
}

}  // namespace plom
