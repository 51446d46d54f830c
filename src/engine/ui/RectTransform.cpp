/*
 * Computes where a rectangle lies in its parent's rectangle and writes the result into the
 * object's local position. The setters store new values and place the object again, and those that
 * can alter the size or pivot also place the children. In the other direction, OnObjectPlaced
 * derives the anchored position from a position that was set on the object itself. Both directions
 * share _anchorAtLastPlacement, by which PlaceObject skips its work while the anchor point is
 * unchanged.
 */
#include "RectTransform.h"

#include "Canvas.h"

namespace plom {

// Points on the border count as inside, whereas Overlaps does not count rectangles that merely
// touch.
bool Rectangle::Contains(const Vector2& point) const {
  return point.x >= Minimum.x && point.y >= Minimum.y && point.x <= Maximum.x && point.y <= Maximum.y;
}

// With an anchored x of 10, a size delta of 100 and a pivot of 0.5, the two offsets are -40 and
// 60.
Vector2 RectTransform::OffsetMin() const { return _anchoredPosition - _sizeDelta * _pivot; }
Vector2 RectTransform::OffsetMax() const { return _anchoredPosition + _sizeDelta * (1.0f - _pivot); }

RectTransform& RectTransform::SetAnchors(const Vector2& minimum, const Vector2& maximum) {
  _anchorMin = minimum;
  _anchorMax = maximum;
  return PlaceAndMarkChanged();
}

RectTransform& RectTransform::SetPivot(const Vector2& pivot) {
  _pivot = pivot;
  return PlaceAndMarkChanged();
}

RectTransform& RectTransform::SetAnchoredPosition(const Vector2& position) {
  _anchoredPosition = position;
  // The remembered anchor point does not include the anchored position, so without this reset
  // PlaceObject would return early. The children keep their local positions, because those depend
  // only on this rectangle's size and pivot.
  _anchorAtLastPlacement.reset();
  PlaceObject();
  Object().MarkSubtreeChanged();
  return *this;
}

RectTransform& RectTransform::SetSizeDelta(const Vector2& size) {
  _sizeDelta = _sizeBeforeLayout = size;
  return PlaceAndMarkChanged();
}

RectTransform& RectTransform::SetSizeByLayout(const Vector2& size) {
  _sizeDelta = size;
  return PlaceAndMarkChanged();
}

RectTransform& RectTransform::SetOffsetMin(const Vector2& offset) { return SetOffsets(offset, OffsetMax()); }
RectTransform& RectTransform::SetOffsetMax(const Vector2& offset) { return SetOffsets(OffsetMin(), offset); }

RectTransform& RectTransform::SetOffsets(const Vector2& minimum, const Vector2& maximum) {
  _sizeDelta = _sizeBeforeLayout = maximum - minimum;
  // Inverts OffsetMin: offsets of -40 and 60 with a pivot of 0.5 give a size delta of 100 and a
  // position of 10.
  _anchoredPosition = minimum + _sizeDelta * _pivot;
  return PlaceAndMarkChanged();
}

RectTransform& RectTransform::FillParent(float left, float bottom, float right, float top) {
  _anchorMin = Vector2(0);
  _anchorMax = Vector2(1);
  // The upper offset is measured from the parent's upper right corner, so margins there are
  // negative. Margins of 10 on the left and right give a size delta of -20, and a parent 200 wide
  // leaves a width of 180.
  return SetOffsets({left, bottom}, {-right, -top});
}

RectTransform& RectTransform::PlaceAtAnchor(const Vector2& anchor, const Vector2& size, const Vector2& offset) {
  _anchorMin = _anchorMax = _pivot = anchor;
  _sizeDelta = _sizeBeforeLayout = size;
  _anchoredPosition = offset;
  return PlaceAndMarkChanged();
}

const RectTransform* RectTransform::ParentRect() const {
  const SceneObject* parent = Object().Parent();
  return parent ? parent->Get<RectTransform>() : nullptr;
}

Vector2 RectTransform::Size() const {
  if (const auto* canvas = Object().Get<Canvas>(); canvas && canvas->FillsScreen()) return canvas->SizeInUnits();
  // Coinciding anchors cancel the parent's share, so the walk up the parents can stop here.
  // Otherwise, a parent width of 400, anchors at 0.25 and 0.75 and a size delta of 20 give 220.
  if (_anchorMin == _anchorMax) return _sizeDelta;
  const RectTransform* parentRect = ParentRect();
  return (parentRect ? parentRect->Size() : Vector2(0)) * (_anchorMax - _anchorMin) + _sizeDelta;
}

Rectangle RectTransform::LocalRectangle() const {
  const Vector2 size = Size();
  return {-size * _pivot, size * (1.0f - _pivot)};
}

Vector2 RectTransform::AnchorPoint(const RectTransform& parent) const {
  const Rectangle parentArea = parent.LocalRectangle();
  // The pivot selects a point between the two anchors. In a parent reaching from -100 to 100,
  // anchors 0 and 1 with a pivot of 0.25 give -50.
  return parentArea.Minimum + parentArea.Size() * (_anchorMin + (_anchorMax - _anchorMin) * _pivot);
}

// Sets x and y of the object from the rectangle. Its z, rotation and scale stay as they are.
void RectTransform::PlaceObject() const {
  const RectTransform* parentRect = ParentRect();
  if (!parentRect) return;
  const Vector2 anchorPoint = AnchorPoint(*parentRect);
  if (_anchorAtLastPlacement == anchorPoint) return;
  _anchorAtLastPlacement = anchorPoint;
  // While this flag is set, OnObjectPlaced returns at once, so this write is not converted back
  // into an anchored position.
  _isPlacingObject = true;
  Object().SetLocalPosition(Vector3(anchorPoint + _anchoredPosition, Object().LocalPosition().z));
  _isPlacingObject = false;
}

void RectTransform::OnObjectPlaced() {
  if (_isPlacingObject) return;
  if (const auto* canvas = Object().Get<Canvas>(); canvas && canvas->FillsScreen()) return;
  const RectTransform* parentRect = ParentRect();
  // Without a parent rectangle, positions are relative to the origin. With an anchor point of -50,
  // a local x of -20 becomes an anchored x of 30.
  const Vector2 anchorPoint = parentRect ? AnchorPoint(*parentRect) : Vector2(0);
  _anchoredPosition = Vector2(Object().LocalPosition()) - anchorPoint;
  _anchorAtLastPlacement = anchorPoint;
}

void RectTransform::PlaceWithParents() const {
  // Goes from the outermost rectangle inwards, since the world position of a corner depends on the
  // placement of every ancestor.
  if (const RectTransform* parentRect = ParentRect()) parentRect->PlaceWithParents();
  if (const auto* canvas = Object().Get<Canvas>()) canvas->PlaceObject();
  PlaceObject();
}

std::array<Vector3, 4> RectTransform::WorldCorners() const {
  PlaceWithParents();
  const Rectangle localArea = LocalRectangle();
  return {Object().ToWorld({localArea.Minimum, 0}), Object().ToWorld({localArea.Minimum.x, localArea.Maximum.y, 0}),
          Object().ToWorld({localArea.Maximum, 0}), Object().ToWorld({localArea.Maximum.x, localArea.Minimum.y, 0})};
}

Rectangle RectTransform::ScreenRectangle() const {
  const Canvas* canvas = CanvasOf(Object());
  // Starts with reversed limits, so that the first corner replaces both. All four corners are
  // needed because a rotated rectangle can have its extremes at any of them.
  Rectangle screenArea{Vector2(std::numeric_limits<float>::max()), Vector2(std::numeric_limits<float>::lowest())};
  for (const Vector3& corner : WorldCorners()) {
    const Vector2 pixel = canvas ? canvas->ToPixels(corner) : Vector2(corner);
    screenArea = {glm::min(screenArea.Minimum, pixel), glm::max(screenArea.Maximum, pixel)};
  }
  return screenArea;
}

// Updates the children's positions, which depend on the size of this rectangle.
void RectTransform::PlaceChildren() const {
  for (const SceneObject* child : Object().Children()) {
    const auto* rect = child->Get<RectTransform>();
    if (!rect) continue;
    rect->PlaceObject();
    // Goes deeper even if PlaceObject returned early, as a child can grow around an unchanged
    // anchor point. Children with coinciding anchors keep their size, so nothing below them moves.
    if (rect->_anchorMin != rect->_anchorMax) rect->PlaceChildren();  // the child's size has changed as well
  }
}

RectTransform& RectTransform::PlaceAndMarkChanged() {
  // SetOffsets and PlaceAtAnchor may change only the anchored position, which PlaceObject would
  // not notice without this reset.
  _anchorAtLastPlacement.reset();
  PlaceObject();
  PlaceChildren();
  Object().MarkSubtreeChanged();
  return *this;
}

void RectTransform::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& rectCopy = static_cast<RectTransform&>(copy);
  rectCopy._anchorMin = _anchorMin;
  rectCopy._anchorMax = _anchorMax;
  rectCopy._pivot = _pivot;
  rectCopy._anchoredPosition = _anchoredPosition;
  rectCopy._sizeDelta = _sizeDelta;
  rectCopy._sizeBeforeLayout = _sizeBeforeLayout;
}

RectTransform& RectOf(SceneObject& object) { return object.GetOrAdd<RectTransform>(); }

}  // namespace plom
