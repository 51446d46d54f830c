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
  const auto object = SceneObject::Create("Scene");
  object->Add<SceneLayersManager>();
  object->Add<PlacemarkSelector>();
  object->Add<MobileCursorState>();
  object->Add<PlacemarksManager>().Loader = loader;
  object->Add<BimModelsLoader>();
  auto& scene = object->Add<SceneManager>(
      std::make_shared<LandscapeApiFacade>(settings.BingApiKey, settings.BackendServerUrl, SessionProperties()));
  scene.Loader = loader;
  object->Add<ScenePit>();
  object->Add<PlacemarksTransparencyController>();
  object->Add<CrossSectionController>();
  object->Add<ProjectionsRadiusDetector>().SetEnabled(false);
  scene.GetProjectionsContainer().Add<PitWatcher>();
  return scene;
}

}  // namespace plom
