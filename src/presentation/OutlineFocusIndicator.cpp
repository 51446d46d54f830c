/*
 * Adds an OutlineRenderer to the object when it is in focus and the user's option allows it, and
 * removes it when either ends. OnFocusIn, UnFocus and SetHighlightActive each record their flag
 * and then leave the work to Show and Hide. While the outline exists, a repeating timer fits its
 * width to the distance of the cursor's hit point. Initialize must run before the first focus,
 * because the timer reads the cursor.
 */
#include "OutlineFocusIndicator.h"

#include "DrawList.h"
#include "Pointers.h"
#include "SceneExtensions.h"

namespace plom {

constexpr const char* WIDTH_TIMER = "OutlineWidth";

OutlineRenderer::OutlineRenderer() {
  const auto material = std::make_shared<Material>("Outline");
  material->SetMainColour(OUTLINE_COLOUR);
  SetSharedMaterial(material);
}

// Joins the cached bounds of the mesh parts as they are. The transform is used only if there are
// no parts.
Bounds OutlineRenderer::TransformedBounds(const Matrix4& transform) const {
  std::optional<Bounds> bounds;
  for (const MeshRenderer* part : Object().GetAllInChildren<MeshRenderer>())
    if (bounds)
      bounds->Include(part->CachedBounds());
    else
      bounds = part->CachedBounds();
  return bounds.value_or(Bounds().Transformed(transform));
}

void OutlineRenderer::AddToDrawList(DrawList& list) const {
  for (const MeshRenderer* part : Object().GetAllInChildren<MeshRenderer>())
    if (part->SharedMesh()) list.Add(*this, *part->SharedMesh(), part->Object().LocalToWorld());
}

void OutlineFocusIndicator::Initialize(ICursorState& cursorState, bool isHighlightActive) {
  _cursor = &cursorState;
  SetHighlightActive(isHighlightActive);
}

float OutlineFocusIndicator::CalculateOutlineWidth(float metres) {
  constexpr float MAX_WIDTH = 5, MIN_WIDTH = 2;
  constexpr float MAX_WIDTH_DISTANCE = 15;  // metres; at shorter distances the outline has its maximum width
  // Beyond 15 m, the width shrinks by a third of a unit per metre: 5 at 15 m, 4 at 18 m, and 2
  // from 24 m on.
  return std::clamp(MAX_WIDTH - (metres - MAX_WIDTH_DISTANCE) / (MAX_WIDTH - MIN_WIDTH), MIN_WIDTH, MAX_WIDTH);
}

void OutlineFocusIndicator::OnFocusIn() {
  _isInFocus = true;
  Show();
}

void OutlineFocusIndicator::Show() {
  constexpr double INTERVAL_SECONDS = 0.5;
  constexpr float TENTH_MILLIMETRE = 0.1f;
  if (!_canHighlight || _outline) return;
  _outline = &Object().Add<OutlineRenderer>();
  StartTimer(WIDTH_TIMER, 0, INTERVAL_SECONDS, [this] {
    const Vector3 toCursor = _cursor->HitInfo().Point - MainCamera().Position();
    const float widthMillimetres = TENTH_MILLIMETRE * CalculateOutlineWidth(std::hypot(toCursor.x, toCursor.z));
    if (_outline) _outline->SetWidth(widthMillimetres * PixelsPerMillimetre());
  });
}

void OutlineFocusIndicator::UnFocus() {
  _isInFocus = false;
  Hide();
}

void OutlineFocusIndicator::Hide() {
  CancelTimer(WIDTH_TIMER);
  DestroyNow(Ref<Component>(std::exchange(_outline, nullptr)));
}

void OutlineFocusIndicator::SetHighlightActive(bool isActive) {
  _canHighlight = isActive;
  if (!isActive) Hide();
  // Needs no check of isActive, because Show returns at once while _canHighlight is false.
  if (_isInFocus) Show();
}

// The focus and the outline are not copied, so the copy counts as unfocused until its own
// OnFocusIn.
void OutlineFocusIndicator::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& indicatorCopy = static_cast<OutlineFocusIndicator&>(copy);
  indicatorCopy._cursor = _cursor;
  indicatorCopy._canHighlight = _canHighlight;
}

}  // namespace plom
