/*
 * Changes the look of a selected placemark and restores it later. One way is to swap the material
 * of the object itself and remember the old one; the other is to hide the object and colour a
 * copy, which is registered with the placemark until the highlight ends. A highlighter holds the
 * state of a single highlight, so UndoHighlightObject() has to run before HighlightObject() is
 * called again. Subclasses of PointObjectHighligher replace only the colouring step,
 * ApplyColour().
 */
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

// Fills as many material slots as the renderer had, so that each part of the mesh gets the new
// material.
void ReplaceMaterials(Renderer& renderer, const MaterialPtr& material) {
  renderer.SetSharedMaterials(std::vector(renderer.SharedMaterials().size(), material));
}

// Never returns null: a controller that the manager does not know leads to std::invalid_argument.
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
    // Every type not listed above is highlighted by a copy in which all meshes are coloured.
    default: return std::make_shared<PointObjectHighligher>();
  }
}

Ref<SceneObject> MainTextureHighlighter::HighlightObject(SceneObject& object, Colour colour,
                                                         const std::string& shader) {
  // The object must have a MeshRenderer, as the pointer is not tested.
  auto& renderer = *object.Get<MeshRenderer>();
  _highlightedObject = &object;
  // A second call without an undo would store the highlight's material here, and the original
  // would be lost.
  _originalMaterial = renderer.SharedMaterial();
  _highlightShader = shader;
  renderer.SetSharedMaterial(CreateMaterial(colour, shader));
  return _highlightedObject;
}

// Restores the original material, but keeps a shader that was set during the highlight, for example when a pit was
// opened.
void MainTextureHighlighter::UndoHighlightObject() {
  // Emptying the field first makes a repeated undo do nothing.
  const MaterialPtr originalMaterial = std::exchange(_originalMaterial, nullptr);
  if (!originalMaterial || !_highlightedObject) return;
  auto& renderer = *_highlightedObject->Get<MeshRenderer>();
  // Has to be read before the original material is put back, which replaces the shader as well.
  const std::string currentShader = renderer.SharedMaterial()->Shader();
  renderer.SetSharedMaterial(originalMaterial);
  // If the shader is still the highlight's, nobody has changed it; if it is the original's, the
  // restored material already has it. Any other shader was set in the meantime and is carried
  // over.
  if (currentShader != _highlightShader && currentShader != originalMaterial->Shader())
    renderer.OwnMaterial().SetShader(currentShader);
}

void MainTextureHighlighter::SetObjectVisible(bool isVisible) {
  if (!_highlightedObject) return;
  // Renderer and collider are switched separately and the object stays active. Switching off the
  // collider too keeps a hidden object from being hit by rays.
  if (auto* renderer = _highlightedObject->Get<Renderer>()) renderer->SetEnabled(isVisible);
  if (auto* collider = _highlightedObject->Get<Collider>()) collider->SetEnabled(isVisible);
}

// Hides the object, and shows a coloured copy that follows the object's height. The object is hidden before it is
// copied, because this removes its outline and other parts that are shown only under the cursor.
Ref<SceneObject> PointObjectHighligher::HighlightObject(SceneObject& object, Colour colour, const std::string& shader) {
  auto& originalController = *object.Get<PlacemarkController>();
  // This can throw, so it comes before the first change: on failure the object stays visible and
  // no copy exists.
  const PlacemarkRefPtr placemark = FindPlacemark(originalController);
  object.SetActive(false);
  const auto colouredCopy = Copy(object, object.Parent());
  // The copy must not follow the surface by itself, as it takes its position from the original in
  // the listener below. The component is removed at once, before the copy is activated.
  DestroyNow(Ref<Component>(colouredCopy->Get<OnSurfaceObject>()));
  _originalPlacemarkController = &originalController;
  _copyController = colouredCopy->Get<PlacemarkController>();
  _placemark = placemark;
  placemark->SetHighlightedPlacemarkController(*_copyController);
  // The listener captures references to the two objects and not the highlighter, so it does not
  // depend on the highlighter's lifetime.
  if (auto* surfaceFollower = object.Get<OnSurfaceObject>())
    surfaceFollower->UpdateHeightEvent.AddListener(_copyController.Get(),
                                                   [colouredCopy, originalObject = Ref<SceneObject>(&object)] {
                                                     colouredCopy->SetLocalPosition(originalObject->LocalPosition());
                                                   });
  // The colour is applied while the copy is still inactive, so it does not appear in its old look.
  ApplyColour(*colouredCopy, colour, shader);
  colouredCopy->SetActive(true);
  return colouredCopy;
}

void PointObjectHighligher::ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const {
  const MaterialPtr material = CreateMaterial(colour, shader);
  for (MeshRenderer* part : copy.GetAllInChildren<MeshRenderer>(true)) ReplaceMaterials(*part, material);
}

// Each step has its own test, because the copy, the placemark or the original may have disappeared
// during the highlight. IsShowAfterUndohighlight decides whether the original reappears. The
// references are cleared at the end, so a second call neither destroys a copy nor activates the
// original.
void PointObjectHighligher::UndoHighlightObject() {
  if (_copyController) Destroy(Ref<SceneObject>(&_copyController->Object()));
  if (const PlacemarkRefPtr placemark = _placemark.lock()) placemark->RemoveHighlightedPlacemarkController();
  if (_originalPlacemarkController)
    _originalPlacemarkController->Object().SetActive(_originalPlacemarkController->IsShowAfterUndohighlight);
  _copyController = _originalPlacemarkController = nullptr;
}

// ShowHighlightObject() calls this method too, so both throw the same exception.
void PointObjectHighligher::HideHighlightObject() {
  throw std::logic_error("The highlight of a point can neither be hidden nor shown.");
}

void PointWithoutProjectionHighlighter::ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const {
  static const LogPtr log = LogManager::GetLogger<PointWithoutProjectionHighlighter>();
  log->LogInfoFormat("Highlight object {0}", copy.Name());
  const MaterialPtr material = CreateMaterial(colour, shader);
  // Parts are recognised by their object's name, in upper or lower case: a part called
  // "Projection_1" keeps its material. Renaming such objects changes what is highlighted.
  for (MeshRenderer* part : copy.GetAllInChildren<MeshRenderer>(true))
    if (ToLowerInvariant(part->Object().Name()).find("projection") == std::string::npos)
      ReplaceMaterials(*part, material);
  log->LogInfo("Object highlighted.");
}

// Text takes just the colour; the shader is ignored. A copy without text stays as it is.
void TextHighlighter::ApplyColour(SceneObject& copy, Colour colour, const std::string&) const {
  if (auto* text = copy.GetInChildren<TextRenderer>(true)) text->SetColour(colour);
}

}  // namespace plom
