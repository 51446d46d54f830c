// A component of a placemark's container that refers to the placemark's parts.
#pragma once

#include "Component.h"
#include "SceneObject.h"
#include "Texture.h"

namespace plom {

class PlacemarkInformationHelper : public Component {
 public:
  Ref<SceneObject> PlacemarkObject;
  Ref<SceneObject> PlacemarkProjectionObject;
  Ref<SceneObject> PlacemarkLabelObject;
  std::string DefaultProjectionColor;  // such as "#FDD835"
  TexturePtr DefaultTextureForProjection;
  bool IsUnderground = false;

  void CopyTo(Component& copy, const CopyMap& map) const override {
    Component::CopyTo(copy, map);
    auto& other = static_cast<PlacemarkInformationHelper&>(copy);
    other.PlacemarkObject = map.Find(PlacemarkObject);
    other.PlacemarkProjectionObject = map.Find(PlacemarkProjectionObject);
    other.PlacemarkLabelObject = map.Find(PlacemarkLabelObject);
    other.DefaultProjectionColor = DefaultProjectionColor;
    other.DefaultTextureForProjection = DefaultTextureForProjection;
    other.IsUnderground = IsUnderground;
  }
};

}  // namespace plom
