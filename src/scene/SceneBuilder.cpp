#include "SceneBuilder.h"

#include "AppSettings.h"
#include "BimModelsLoader.h"
#include "ExecutionContext.h"
#include "LandscapeApiFacade.h"
#include "PitWatcher.h"
#include "ProjectionsRadiusDetector.h"
#include "SliderControllers.h"

namespace plom {

SceneManager& BuildScene(Ref<ILoaderController> loader) {
  const AppSettings& settings = AppSettings::Instance();
  const auto sceneObject = SceneObject::Create("Scene");
  sceneObject->Add<SceneLayersManager>();
  sceneObject->Add<PlacemarkSelector>();
  sceneObject->Add<MobileCursorState>();
  sceneObject->Add<PlacemarksManager>().Loader = loader;
  sceneObject->Add<BimModelsLoader>();
  auto& scene = sceneObject->Add<SceneManager>(
      std::make_shared<LandscapeApiFacade>(settings.BingApiKey, settings.BackendServerUrl, SessionProperties()));
  scene.Loader = loader;
  sceneObject->Add<ScenePit>();
  sceneObject->Add<PlacemarksTransparencyController>();
  sceneObject->Add<CrossSectionController>();
  sceneObject->Add<ProjectionsRadiusDetector>().SetEnabled(false);
  scene.GetProjectionsContainer().Add<PitWatcher>();
  return scene;
}

}  // namespace plom
