// An eye in the scene. It looks along +z.
#pragma once

#include <optional>

#include "Component.h"
#include "SceneObject.h"
#include "Texture.h"

namespace plom {

struct Ray {
  Vector3 Origin;
  Vector3 Direction;  // length 1
  Vector3 At(float metres) const { return Origin + Direction * metres; }
};

class Camera : public Component {
 public:
  enum class Clear { Background, Colour, DepthOnly, Nothing };

  float VerticalFieldOfView = 60;  // degrees
  bool IsOrthographic = false;
  float OrthographicHalfHeight = 5;
  float NearMetres = 0.1f;
  float FarMetres = 1000;
  int Order = 0;  // cameras draw by rising order
  std::uint32_t LayerMask = ALL_LAYERS & ~(1u << BACKDROP_LAYER);
  Clear ClearMode = Clear::Colour;  // Background: the phone's camera image
  Colour ClearColour = BLACK;
  TexturePtr TargetTexture;           // none: the screen
  std::optional<Matrix4> Projection;  // of the screen, by the phone; none: from the values above

  // The enabled camera tagged "MainCamera", or none.
  static Camera* Main();

  // Pixels, origin bottom left; z is the distance in front of the camera in metres, negative behind it.
  Vector3 WorldToScreen(const Vector3& worldPoint) const;
  Vector3 ScreenToWorld(const Vector3& screenPoint) const;
  Ray ScreenRay(const Vector2& screenPoint) const;  // from the eye, or from its plane when orthographic
  bool Sees(const Bounds& worldBounds) const;       // whether any of it may lie in view
  Vector2 PixelSize() const;                        // of its target
  float Aspect() const { return PixelSize().x / PixelSize().y; }
  Matrix4 ViewMatrix() const;
  Matrix4 ProjectionMatrix() const;

  // Draws now, whatever the frame does; needs a graphics context.
  void DrawNow();

  void OnEnabled() override;
  void OnDisabled() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;
};

}  // namespace plom
