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

MaterialPtr CreateMaterial(Colour colour, const std::string& shader) {
  auto material = std::make_shared<Material>(shader);
  material->SetMainColour(colour);
  return material;
}

void ReplaceMaterials(Renderer& renderer, const MaterialPtr& material) {
  renderer.SetSharedMaterials(std::vector(renderer.SharedMaterials().size(), material));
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
  _highlightedObject = &object;
  _originalMaterial = renderer.SharedMaterial();
  _highlightShader = shader;
  renderer.SetSharedMaterial(CreateMaterial(colour, shader));
  return _highlightedObject;
}

// Restores the material. If a pit was opened or closed during the highlight, the object keeps its new shader.
void MainTextureHighlighter::UndoHighlightObject() {
  const MaterialPtr material = std::exchange(_originalMaterial, nullptr);
  if (!material || !_highlightedObject) return;
  auto& renderer = *_highlightedObject->Get<MeshRenderer>();
  const std::string currentShader = renderer.SharedMaterial()->Shader();
  renderer.SetSharedMaterial(material);
  if (currentShader != _highlightShader && currentShader != material->Shader())
    renderer.OwnMaterial().SetShader(currentShader);
}

void MainTextureHighlighter::SetVisible(bool isVisible) {
  if (!_highlightedObject) return;
  if (auto* renderer = _highlightedObject->Get<Renderer>()) renderer->SetEnabled(isVisible);
  if (auto* collider = _highlightedObject->Get<Collider>()) collider->SetEnabled(isVisible);
}

// Hides the object before it is copied. This removes its outline and other parts that are shown only under the cursor.
// The copy follows the height of the object.
Ref<SceneObject> PointObjectHighligher::HighlightObject(SceneObject& object, Colour colour, const std::string& shader) {
  auto& original = *object.Get<PlacemarkController>();
  const PlacemarkRefPtr placemark = FindPlacemark(original);
  object.SetActive(false);
  const auto copy = Copy(object, object.Parent());
  DestroyNow(Ref<Component>(copy->Get<OnSurfaceObject>()));
  _originalController = &original;
  _colouredCopy = copy->Get<PlacemarkController>();
  _placemark = placemark;
  placemark->SetHighlightedPlacemarkController(*_colouredCopy);
  if (auto* onSurface = object.Get<OnSurfaceObject>())
    onSurface->UpdateHeightEvent.AddListener(_colouredCopy.Get(), [copy, original = Ref<SceneObject>(&object)] {
      copy->SetLocalPosition(original->LocalPosition());
    });
  ApplyColour(*copy, colour, shader);
  copy->SetActive(true);
  return copy;
}

void PointObjectHighligher::ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const {
  const MaterialPtr material = CreateMaterial(colour, shader);
  for (MeshRenderer* part : copy.GetAllInChildren<MeshRenderer>(true)) ReplaceMaterials(*part, material);
}

void PointObjectHighligher::UndoHighlightObject() {
  if (_colouredCopy) Destroy(Ref<SceneObject>(&_colouredCopy->Object()));
  if (const PlacemarkRefPtr placemark = _placemark.lock()) placemark->RemoveHighlightedPlacemarkController();
  if (_originalController) _originalController->Object().SetActive(_originalController->IsShowAfterUndohighlight);
  _colouredCopy = _originalController = nullptr;
}

void PointObjectHighligher::HideHighlightObject() {
  throw std::logic_error("The highlight of a point can neither be hidden nor shown.");
}

void PointWithoutProjectionHighlighter::ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const {
  static const LogPtr log = LogManager::GetLogger<PointWithoutProjectionHighlighter>();
  log->LogInfoFormat("Highlight object {0}", copy.Name());
  const MaterialPtr material = CreateMaterial(colour, shader);
  for (MeshRenderer* part : copy.GetAllInChildren<MeshRenderer>(true))
    if (ToLowerInvariant(part->Object().Name()).find("projection") == std::string::npos)
      ReplaceMaterials(*part, material);
  log->LogInfo("Object highlighted.");
}

void TextHighlighter::ApplyColour(SceneObject& copy, Colour colour, const std::string&) const {
  if (auto* text = copy.GetInChildren<TextRenderer>(true)) text->SetColour(colour);
}

}  // namespace plom
