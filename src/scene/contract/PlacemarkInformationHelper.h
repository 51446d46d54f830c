// A component of a placemark's container. Stores which objects belong to the placemark, and how its mark on the ground
// looks by default.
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
    auto& helperCopy = static_cast<PlacemarkInformationHelper&>(copy);
    helperCopy.PlacemarkObject = map.Find(PlacemarkObject);
    helperCopy.PlacemarkProjectionObject = map.Find(PlacemarkProjectionObject);
    helperCopy.PlacemarkLabelObject = map.Find(PlacemarkLabelObject);
    helperCopy.DefaultProjectionColor = DefaultProjectionColor;
    helperCopy.DefaultTextureForProjection = DefaultTextureForProjection;
    helperCopy.IsUnderground = IsUnderground;
  }
};

}  // namespace plom
