/*
 * Holds the cache of placemark templates and runs the data collection screen on top of it.
 * OnCreated has to come first, because both loading the templates and showing the screen
 * dereference _templates.
 */
#include "Collection.h"

#include "Corrections.h"
#include "MobileMainSceneManager.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {

void Collection::OnCreated() { _templates = &SceneObject::Create("Templates")->Add<TemplatesCacheProvider>(); }

void Collection::LoadTemplatesCacheForCompany() {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  // A company whose templates are already cached starts no new request.
  if (!_templates->IsTemplatesLoaded(*company))
    RunCoroutine(AsTask(_templates->GetTemplatesForCompany(*company)), *this);
}

void Collection::ShowDataCollectionScreen() {
  _log->LogInfo("FSM ACTION Show data collection screen.");
  // Showing the screen again replaces the earlier menu, so that menus do not pile up.
  Destroy(_dataCollectionMenu);
  auto& menu = OpenScreen<DataCollectionMenuController>(BuildDataCollectionMenu, "DataCollection");
  _dataCollectionMenu = &menu.Object();
  TriggerOn(menu.DataCollectionCloseRequested, MainSceneEvent::CloseDataCollectionRequested);
  menu.Initialize(*_templates, Main().Options(), &SingletonOf<IArPlaneDetector>());
  auto& corrections = SingletonOf<Corrections>();
  menu.ShowAccuracy(corrections.Wrapper(), corrections.BubbleState());
}

void Collection::HideDataCollectionScreen() {
  _log->LogInfo("FSM ACTION Hide add placemark screen.");
  Destroy(_dataCollectionMenu);
}

}  // namespace plom
