#include "Highlighters.h"

#include "IPlacemarksManager.h"
#include "LogManager.h"
#include "OnSurface.h"
#include "Rays.h"
#include "Scene.h"
#include "Text.h"
#include "Text3d.h"

namespace plom {
namespace {

MaterialPtr Painted(Colour colour, const std::string& shader) {
  auto look = std::make_shared<Material>(shader);
  look->SetMainColour(colour);
  return look;
}

void PaintAll(Renderer& renderer, const MaterialPtr& look) {
  renderer.SetSharedMaterials(std::vector(renderer.SharedMaterials().size(), look));
}

PlacemarkRefPtr FindPlacemark(const PlacemarkController& controller) {
  if (const auto placemark = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(controller)) return placemark;
  throw std::invalid_argument("Can't find placemark ref with id " + controller.PlacemarkViewModel->Id);
}

}  // namespace

std::shared_ptr<IHighlighter> CreateHighlighter(ObjectType type) {
  switch (type) {
    case ObjectType::Line: return std::make_shared<MainTextureHighlighter>();
    case ObjectType::Point: return std::make_shared<PointWithoutProjectionHighlighter>();
    case ObjectType::Area:
    case ObjectType::Unknown: return std::make_shared<StubHighlighter>();
    default: return std::make_shared<PointObjectHighligher>();
  }
}

Ref<SceneObject> MainTextureHighlighter::HighlightObject(SceneObject& object, Colour colour,
                                                         const std::string& shader) {
  auto& renderer = *object.Get<MeshRenderer>();
  _object = &object;
  _look = renderer.SharedMaterial();
  _highlightShader = shader;
  renderer.SetSharedMaterial(Painted(colour, shader));
  return _object;
}

// A pit that has been opened or closed meanwhile has changed the shader.
void MainTextureHighlighter::UndoHighlightObject() {
  const MaterialPtr look = std::exchange(_look, nullptr);
  if (!look || !_object) return;
  auto& renderer = *_object->Get<MeshRenderer>();
  const std::string present = renderer.SharedMaterial()->Shader();
  renderer.SetSharedMaterial(look);
  if (present != _highlightShader && present != look->Shader()) renderer.OwnMaterial().SetShader(present);
}

void MainTextureHighlighter::SetVisible(bool isVisible) {
  if (!_object) return;
  if (auto* renderer = _object->Get<Renderer>()) renderer->SetEnabled(isVisible);
  if (auto* collider = _object->Get<Collider>()) collider->SetEnabled(isVisible);
}

// The object is hidden first, so that nothing that answers to the eye is copied with it. The copy goes up and down with
// the object.
Ref<SceneObject> PointObjectHighligher::HighlightObject(SceneObject& object, Colour colour, const std::string& shader) {
  auto& original = *object.Get<PlacemarkController>();
  const PlacemarkRefPtr placemark = FindPlacemark(original);
  object.SetActive(false);
  const auto copy = Copy(object, object.Parent());
  DestroyNow(Ref<Component>(copy->Get<OnSurfaceObject>()));
  _original = &original;
  _copy = copy->Get<PlacemarkController>();
  _placemark = placemark;
  placemark->SetHighlightedPlacemarkController(*_copy);
  if (auto* onSurface = object.Get<OnSurfaceObject>())
    onSurface->UpdateHeightEvent.AddListener(_copy.Get(), [copy, original = Ref<SceneObject>(&object)] {
      copy->SetLocalPosition(original->LocalPosition());
    });
  Paint(*copy, colour, shader);
  copy->SetActive(true);
  return copy;
}

void PointObjectHighligher::Paint(SceneObject& copy, Colour colour, const std::string& shader) const {
  const MaterialPtr look = Painted(colour, shader);
  for (MeshRenderer* part : copy.GetAllInChildren<MeshRenderer>(true)) PaintAll(*part, look);
}

void PointObjectHighligher::UndoHighlightObject() {
  if (_copy) Destroy(Ref<SceneObject>(&_copy->Object()));
  if (const PlacemarkRefPtr placemark = _placemark.lock()) placemark->RemoveHighlightedPlacemarkController();
  if (_original) _original->Object().SetActive(_original->IsShowAfterUndohighlight);
  _copy = _original = nullptr;
}

void PointObjectHighligher::HideHighlightObject() {
  throw std::logic_error("The highlight of a point can neither be hidden nor shown.");
}

void PointWithoutProjectionHighlighter::Paint(SceneObject& copy, Colour colour, const std::string& shader) const {
  static const LogPtr log = LogManager::GetLogger<PointWithoutProjectionHighlighter>();
  log->LogInfoFormat("Highlight object {0}", copy.Name());
  const MaterialPtr look = Painted(colour, shader);
  for (MeshRenderer* part : copy.GetAllInChildren<MeshRenderer>(true))
    if (ToLowerInvariant(part->Object().Name()).find("projection") == std::string::npos) PaintAll(*part, look);
  log->LogInfo("Object highlighted.");
}

void TextHighlighter::Paint(SceneObject& copy, Colour colour, const std::string&) const {
  if (auto* text = copy.GetInChildren<TextRenderer>(true)) text->SetColour(colour);
}

}  // namespace plom
