// A component that draws the scene as seen from its object, along the object's +z axis.
#pragma once

#include <optional>

#include "Component.h"
#include "SceneObject.h"
#include "Texture.h"

namespace plom {

struct Ray {
  Vector3 Origin;
  Vector3 Direction;  // length 1
  Vector3 PointAt(float metres) const { return Origin + Direction * metres; }
};

class Camera : public Component {
 public:
  enum class Clear { Background, Colour, DepthOnly, Nothing };

  float VerticalFieldOfView = 60;  // degrees
  bool IsOrthographic = false;
  float OrthographicHalfHeight = 5;
  float NearMetres = 0.1f;
  float FarMetres = 1000;
  int Order = 0;  // cameras with a lower order draw first
  std::uint32_t LayerMask = ALL_LAYERS & ~(1u << BACKDROP_LAYER);
  Clear ClearMode = Clear::Colour;  // Background: draws the phone's camera image behind the scene
  Colour ClearColour = BLACK;
  TexturePtr TargetTexture;           // null: draws to the screen
  std::optional<Matrix4> Projection;  // the projection of the phone's camera; empty: computed from the fields above

  // Returns the enabled camera with the tag "MainCamera", or null.
  static Camera* Main();

  // Screen points are in pixels from the lower left corner. Their z is the distance in front of the camera in metres,
  // and negative behind it.
  Vector3 WorldToScreen(const Vector3& worldPoint) const;
  Vector3 ScreenToWorld(const Vector3& screenPoint) const;
  Ray ScreenRay(const Vector2& screenPoint) const;  // starts at the camera, or beside it if orthographic
  bool Sees(const Bounds& worldBounds) const;       // true for boxes at least partly in view, and some just outside
  Vector2 SizeInPixels() const;                     // of the target texture or the screen
  float Aspect() const { return SizeInPixels().x / SizeInPixels().y; }
  Matrix4 ViewMatrix() const;
  Matrix4 ProjectionMatrix() const;

  // Draws immediately, in addition to the regular frames. Does nothing without a graphics context.
  void DrawNow();

  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

}  // namespace plom
