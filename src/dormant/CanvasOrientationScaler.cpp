/*
 * Applies the canvas scaling for the current orientation at the first frame, then again whenever
 * the orientation changes.
 */
#include "CanvasOrientationScaler.h"

#include "Canvas.h"
#include "Phone.h"

namespace plom {

void CanvasOrientationScaler::OnFirstFrame() {
  DisplayOrientation::Instance().OrientationChanged.AddListener(this, &CanvasOrientationScaler::ChangeMatching);
  // The listener hears only later changes, so the initial state needs this call. ChangeMatching()
  // ignores its argument and asks DisplayOrientation instead.
  ChangeMatching(CurrentPhone().Screen->Orientation());
}

void CanvasOrientationScaler::ChangeMatching(ScreenOrientation) {
  const bool isPortrait = DisplayOrientation::Instance().IsPortrait();
  Object().Get<Canvas>()->SetReferenceSize(ReferenceSize,
                                           isPortrait ? PortraitMatchWidthOrHeight : LandscapeMatchWidthOrHeight);
}

}  // namespace plom
