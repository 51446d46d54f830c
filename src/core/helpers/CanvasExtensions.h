// Small operations on canvases and their rectangles.
#pragma once

#include "RectTransform.h"

namespace plom {

// The distances of a stretched rectangle from its parent's sides.
void SetLeft(RectTransform& rectangle, float left);
void SetRight(RectTransform& rectangle, float right);
void SetTop(RectTransform& rectangle, float top);
void SetBottom(RectTransform& rectangle, float bottom);
// Between heights on the main canvas and on the screen.
float RectPointsToPixelsHeight(const RectTransform& mainCanvas, float height);
float PixelsHeightToRectPoints(const RectTransform& mainCanvas, float pixels);

// Gives its canvas the main camera when it has none.
class MainCameraAssigner : public Component {
 public:
  void OnCreated() override;
};

}  // namespace plom
