#include "MobileMapObjectHighlighter.h"

#include "RectTransform.h"

namespace plom {
namespace {

constexpr float SELECTED_FACTOR = 2, NORMAL_CENTRE = 5, LARGE_CENTRE = 10;

void Show(SceneObject& marker, float factor, float centre, bool hasBorder) {
  RectOf(marker).SetSizeDelta(RectOf(marker).SizeDelta() * factor);
  if (SceneObject* middle = marker.FindChild("Center")) RectOf(*middle).SetSizeDelta(Vector2(centre));
  if (SceneObject* border = marker.FindChild("Border")) border->SetActive(hasBorder);
}

}  // namespace

Ref<SceneObject> MobileMapObjectHighlighter::HighlightObject(SceneObject& object, Colour, const std::string&) {
  _selectedPlacemark = &object;
  Show(object, SELECTED_FACTOR, LARGE_CENTRE, false);
  return _selectedPlacemark;
}

void MobileMapObjectHighlighter::UndoHighlightObject() {
  if (_selectedPlacemark) Show(*_selectedPlacemark, 1 / SELECTED_FACTOR, NORMAL_CENTRE, true);
  _selectedPlacemark = nullptr;
}

void MobileMapObjectHighlighter::HideHighlightObject() {
  throw std::logic_error("The map cannot hide a selected object.");
}
void MobileMapObjectHighlighter::ShowHighlightObject() { HideHighlightObject(); }

}  // namespace plom
