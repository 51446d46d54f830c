/*
 * Enlarges the marker of a selected point and hides its border, then reverses both when the
 * selection ends. The size is changed relative to its present value, so each highlight needs its
 * own undo before the next highlight.
 */
#include "MobileMapObjectHighlighter.h"

#include "RectTransform.h"

namespace plom {
namespace {

constexpr float SELECTED_SIZE_FACTOR = 2, NORMAL_CENTRE_SIZE = 5, LARGE_CENTRE_SIZE = 10;

void ResizeMarker(SceneObject& marker, float sizeFactor, float centreSize, bool hasBorder) {
  RectOf(marker).SetSizeDelta(RectOf(marker).SizeDelta() * sizeFactor);
  if (SceneObject* centreDisc = marker.FindChild("Center")) RectOf(*centreDisc).SetSizeDelta(Vector2(centreSize));
  if (SceneObject* border = marker.FindChild("Border")) border->SetActive(hasBorder);
}

}  // namespace

Ref<SceneObject> MobileMapObjectHighlighter::HighlightObject(SceneObject& object, Colour, const std::string&) {
  _selectedPlacemark = &object;
  ResizeMarker(object, SELECTED_SIZE_FACTOR, LARGE_CENTRE_SIZE, false);
  return _selectedPlacemark;
}

void MobileMapObjectHighlighter::UndoHighlightObject() {
  // A marker of size 30 grows to 60 when selected and returns to 30 here. Clearing the reference
  // afterwards makes a second undo do nothing.
  if (_selectedPlacemark) ResizeMarker(*_selectedPlacemark, 1 / SELECTED_SIZE_FACTOR, NORMAL_CENTRE_SIZE, true);
  _selectedPlacemark = nullptr;
}

void MobileMapObjectHighlighter::HideHighlightObject() {
  throw std::logic_error("The map cannot hide a selected object.");
}
void MobileMapObjectHighlighter::ShowHighlightObject() { HideHighlightObject(); }

}  // namespace plom
