// Helper functions for canvases and their rectangles.
#pragma once

#include "RectTransform.h"

namespace plom {

// Set the distance of a stretched rectangle from one side of its parent.
void SetLeft(RectTransform& rectangle, float left);
void SetRight(RectTransform& rectangle, float right);
void SetTop(RectTransform& rectangle, float top);
void SetBottom(RectTransform& rectangle, float bottom);
// Convert heights on the main canvas to screen pixels and back.
float RectPointsToPixelsHeight(const RectTransform& mainCanvas, float height);
float PixelsHeightToRectPoints(const RectTransform& mainCanvas, float pixels);

// Sets the RenderCamera of the object's canvas to the main camera, unless the canvas has a RenderCamera.
class MainCameraAssigner : public Component {
 public:
  void OnCreated() override;
};

}  // namespace plom
