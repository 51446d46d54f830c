// Makes the materials of models and keeps them as the surface shading wants them.
#pragma once

#include <map>

#include "ApplicationOptions.h"
#include "BinConverter.h"
#include "Material.h"

namespace plom {

// How models look under one kind of surface shading.
struct BimModelShadingMode {
  SurfaceShadingType ShadingType;
  std::string Shader;
  std::string TextureName = {};  // set to the texture, if given
  TexturePtr Texture = {};
};

class BimModelsMaterialsManager {
 public:
  // Each kind of shading needs its mode, or it is an std::invalid_argument.
  explicit BimModelsMaterialsManager(Material materialTemplate, std::vector<BimModelShadingMode> shadingModes);

  // Surfaces that look the same share one.
  MaterialPtr GetMaterialForModel(const BimNodeViewModel& node, const MaterialDescription& look);
  void ChangeShadingMode(SurfaceShadingType newShadingMode);

 private:
  // By its number, so that nothing here keeps the pictures of buildings that are gone.
  struct MapKey {
    std::uint64_t Picture = 0;
    std::array<float, 4> Fit{};
    float Turn = 0;
    auto operator<=>(const MapKey&) const = default;
  };
  struct Key {
    bool ShowFullModel;
    std::optional<int> Cull;
    std::array<float, 4> Tint;
    MaterialParameters Finish;
    bool IsTransparent;
    std::array<MapKey, TEXTURE_MAP_COUNT> Maps{};
    auto operator<=>(const Key&) const = default;
  };
  static Key KeyOf(const BimNodeViewModel& node, const MaterialDescription& look);
  void Shade(Material& material) const;
  void ForgetUnused();

  const Material _materialTemplate;
  const std::vector<BimModelShadingMode> _shadingModes;
  const BimModelShadingMode* _currentMode;
  std::map<Key, std::weak_ptr<Material>> _createdMaterials;
  std::size_t _cleaningSize = 64;
};

// One repeat of the pattern for the shading Grid.
const TexturePtr& GridTexture();

// What the scene offers.
std::vector<BimModelShadingMode> DefaultShadingModes();

}  // namespace plom
