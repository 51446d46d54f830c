#include "Canvas.h"

#include "ActiveList.h"
#include "CanvasPainter.h"
#include "Layouts.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr int CAMERA_CANVAS_ORDER = -1000000;  // beneath every overlay

// Widgets in the order in which they are painted, with what cuts and blocks them.
void CollectHits(SceneObject& object, const std::function<std::optional<Vector3>(const SceneObject&)>& toLocal,
                 std::vector<PointerHit>& hits) {
  if (!object.IsActive() || object.IsBeingDestroyed()) return;
  if (const auto* group = object.Get<CanvasGroup>(); group && group->IsEnabled() && !group->BlocksPointers) return;
  const auto* rect = object.Get<RectTransform>();
  if (rect) rect->PlaceObject();
  const std::optional<Vector3> point = rect ? toLocal(object) : std::nullopt;
  if (const auto* mask = object.Get<Mask>();
      mask && mask->IsEnabled() && (!point || !rect->LocalRectangle().Contains(*point)))
    return;
  const auto* graphic = object.Get<Graphic>();
  if (graphic && point && graphic->IsEnabled() && graphic->IsHit && graphic->Hits(Vector2(*point)))
    hits.push_back({&object, object.ToWorld(*point), -object.Forward(), 0, true});
  for (SceneObject* child : object.Children())
    if (!child->Get<Canvas>()) CollectHits(*child, toLocal, hits);
}

}  // namespace

void Canvas::OnCreated() {
  Object().Ensure<RectTransform>();
  RegisterPointerSurface(*this);
}

void Canvas::OnEnabled() { ActiveList<Canvas>::Enter(this); }
void Canvas::OnDisabled() { ActiveList<Canvas>::Leave(this); }

void Canvas::SetScaler(const Vector2& referenceSize, float matchHeight) {
  _referenceSize = referenceSize;
  _matchHeight = matchHeight;
  Object().SubtreeChanged();
}

float Canvas::ScaleFactor() const {
  if (!FillsScreen() || _referenceSize.x <= 0 || _referenceSize.y <= 0) return 1;
  const Vector2 shares = glm::log2(ScreenSize() / _referenceSize);
  return std::exp2(glm::mix(shares.x, shares.y, _matchHeight));
}

const Camera* Canvas::Eye() const { return RenderCamera ? RenderCamera.Get() : Camera::Main(); }

void Canvas::PlaceObject() const {
  if (FillsScreen()) {
    const float scale = ScaleFactor();
    Object().SetLocalScale(Vector3(scale));
    Object().SetPosition(Vector3(ScreenSize() * Object().Ensure<RectTransform>().Pivot(), 0));
  } else if (const Camera* eye = FacesCamera ? Eye() : nullptr) {
    Object().SetRotation(eye->Object().Rotation());
  }
}

Vector2 Canvas::ToPixels(const Vector3& worldPoint) const {
  const Camera* eye = FillsScreen() ? nullptr : Eye();
  return eye ? Vector2(eye->WorldToScreen(worldPoint)) : Vector2(worldPoint);
}

int Canvas::PointerOrder() const {
  return Kind == CanvasKind::Overlay ? Order : Order + CAMERA_CANVAS_ORDER * (Kind == CanvasKind::Camera ? 1 : 2);
}

std::vector<PointerHit> Canvas::HitAll(const Vector2& pixel) const {
  PlaceObject();
  std::vector<PointerHit> hits;
  if (FillsScreen()) {
    CollectHits(
        Object(),
        [&](const SceneObject& object) {
          return std::optional(object.ToLocal({pixel, 0}));
        },
        hits);
  } else if (const Camera* eye = Eye()) {
    const Ray ray = eye->ScreenRay(pixel);
    const auto onPlane = [&](const SceneObject& object) -> std::optional<Vector3> {
      const float towards = glm::dot(ray.Direction, object.Forward());
      const float distance = towards == 0 ? -1 : glm::dot(object.Position() - ray.Origin, object.Forward()) / towards;
      return distance > 0 ? std::optional(object.ToLocal(ray.At(distance))) : std::nullopt;
    };
    CollectHits(Object(), onPlane, hits);
    for (PointerHit& hit : hits) hit.DistanceMetres = glm::distance(hit.WorldPoint, ray.Origin);
  }
  std::reverse(hits.begin(), hits.end());
  return hits;
}

const std::shared_ptr<const CanvasDrawing>& Canvas::Draw() {
  PlaceObject();
  const bool isCurrent = _drawing && _drawnVersion == Object().SubtreeVersion() &&
                         _drawnPlacement == Object().PlacementVersion() && _drawnScreen == ScreenSize();
  if (isCurrent) return _drawing;
  LayOutNow(Object());
  CanvasPainter painter(FillsScreen());
  painter.Paint(Object());
  auto drawing = std::make_shared<CanvasDrawing>();
  drawing->In = FillsScreen() ? CanvasDrawing::Space::Overlay : CanvasDrawing::Space::World;
  drawing->Order = Kind == CanvasKind::Camera ? Order + CAMERA_CANVAS_ORDER : Order;
  drawing->Layer = static_cast<std::uint32_t>(Object().Layer());
  drawing->Batches = painter.TakeBatches();
  _drawing = std::move(drawing);
  _drawnVersion = Object().SubtreeVersion();
  _drawnPlacement = Object().PlacementVersion();
  _drawnScreen = ScreenSize();
  return _drawing;
}

void Canvas::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  auto& canvas = static_cast<Canvas&>(copy);
  canvas.Kind = Kind;
  canvas.Order = Order;
  canvas.RenderCamera = RenderCamera;
  canvas.FacesCamera = FacesCamera;
  canvas._referenceSize = _referenceSize;
  canvas._matchHeight = _matchHeight;
}

Canvas* CanvasOf(const SceneObject& object) { return object.GetInParents<Canvas>(); }

// Many small canvases in the world with the same order become one, so that they do not cost a call each.
std::vector<std::shared_ptr<const CanvasDrawing>> PaintCanvases() {
  std::vector<std::shared_ptr<const CanvasDrawing>> drawings;
  std::map<std::pair<int, std::uint32_t>, std::shared_ptr<CanvasDrawing>> joined;
  for (Canvas* canvas : ActiveList<Canvas>::All()) {
    const auto& drawing = canvas->Draw();
    if (drawing->In == CanvasDrawing::Space::Overlay) {
      drawings.push_back(drawing);
      continue;
    }
    auto& target = joined[{drawing->Order, drawing->Layer}];
    if (!target) {
      target = std::make_shared<CanvasDrawing>(*drawing);
      continue;
    }
    for (std::size_t i = 0; i < drawing->Batches.size(); ++i) {
      const CanvasBatch& batch = drawing->Batches[i];
      const bool fits = i < target->Batches.size() && batch.MaskDepth == 0 && target->Batches[i].Kind == batch.Kind &&
                        target->Batches[i].Picture == batch.Picture && target->Batches[i].Custom == batch.Custom &&
                        batch.Kind != CanvasShader::Mask && batch.Kind != CanvasShader::Unmask;
      if (!fits) {
        target->Batches.insert(target->Batches.end(), drawing->Batches.begin() + static_cast<std::ptrdiff_t>(i),
                               drawing->Batches.end());
        break;
      }
      CanvasBatch& into = target->Batches[i];
      const auto base = static_cast<std::uint32_t>(into.Vertices.size());
      into.Vertices.insert(into.Vertices.end(), batch.Vertices.begin(), batch.Vertices.end());
      for (const std::uint32_t index : batch.Indices) into.Indices.push_back(base + index);
    }
  }
  for (auto& [order, drawing] : joined) drawings.push_back(std::move(drawing));
  return drawings;
}

}  // namespace plom
