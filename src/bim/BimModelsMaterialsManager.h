// Creates the materials of models, and changes them when the user selects another surface shading.
#pragma once

#include <map>

#include "ApplicationOptions.h"
#include "BinConverter.h"
#include "Material.h"

namespace plom {

// The shader and the texture of models for one type of surface shading.
struct BimModelShadingMode {
  SurfaceShadingType ShadingType;
  std::string Shader;
  std::string TextureName = {};  // the shader's property that receives Texture; may be empty
  TexturePtr Texture = {};
};

class BimModelsMaterialsManager {
 public:
  // Throws std::invalid_argument if shadingModes has no entry for one of the SurfaceShadingTypes.
  explicit BimModelsMaterialsManager(Material materialTemplate, std::vector<BimModelShadingMode> shadingModes);

  // Surfaces with the same appearance share a material.
  MaterialPtr GetMaterialForModel(const BimNodeViewModel& node, const MaterialDescription& description);
  void ChangeShadingMode(SurfaceShadingType newShadingMode);

 private:
  // A texture and its transformation, for comparison. Contains no pointer, so that the texture can be freed.
  struct TextureMapKey {
    std::uint64_t TextureId = 0;
    std::array<float, 4> ScaleAndOffset{};
    float Rotation = 0;
    auto operator<=>(const TextureMapKey&) const = default;
  };
  struct MaterialKey {
    bool ShowFullModel;
    std::optional<int> CullType;
    std::array<float, 4> Tint;
    MaterialParameters Parameters;
    bool IsTransparent;
    std::array<TextureMapKey, TEXTURE_MAP_COUNT> TextureMaps{};
    auto operator<=>(const MaterialKey&) const = default;
  };
  static MaterialKey MaterialKeyOf(const BimNodeViewModel& node, const MaterialDescription& description);
  void ApplyShading(Material& material) const;
  void RemoveUnusedMaterials();

  const Material _materialTemplate;
  const std::vector<BimModelShadingMode> _shadingModes;
  const BimModelShadingMode* _currentShadingMode;
  std::map<MaterialKey, std::weak_ptr<Material>> _createdMaterials;
  std::size_t _cleanupThreshold = 64;  // unused materials are removed at this size of _createdMaterials
};

// Returns the pattern for SurfaceShadingType::Grid: one cell, which is repeated on surfaces.
const TexturePtr& GridTexture();

// The shading modes that the user can select.
std::vector<BimModelShadingMode> DefaultShadingModes();

}  // namespace plom
