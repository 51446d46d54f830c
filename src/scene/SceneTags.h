// The markers of tags: built from the template that the scene was given, kept by the tag's id.
#pragma once

#include <map>
#include <set>

#include "ILog.h"
#include "ISceneManager.h"
#include "PlainTag.h"
#include "SceneLoad.h"

namespace plom {

class SceneTags : public Component {
 public:
  // Builds a marker: a TagPreviewController with a renderer on it or below it.
  Template Marker = &BuildPlainTag;
  std::map<TagType, TexturePtr> Icons;

  void Initialize(ISceneManager& sceneManager);

  // Puts the tags near the load's centre in the place of those that stand. A failure takes none away; until the answer
  // comes, those that are known serve.
  Routine Load(SceneLoad load, GeoCoordinate originLocation);
  void Clear();

  // See ISceneTags.
  void Create(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation);
  Ref<TagPreviewController> Find(const Guid& tagId) const;
  void RemoveFromScene(const Guid& tagId);
  void Remove(const Guid& tagId);

  // Those that come later follow it, too. Without a pit they look as their template has them.
  void SetRenderMode(RenderMode mode, bool justForUnderground);

 private:
  void Build(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation);
  void BuildKnown(const SceneLoad& load, const GeoCoordinate& originLocation);
  void ApplyRenderMode(TagPreviewController& tag) const;

  Ref<ISceneManager> _sceneManager;
  std::map<Guid, Ref<TagPreviewController>> _loadedTags;
  std::map<Guid, TagPtr> _knownTags;  // of the team, also while the scene is empty
  std::string _knownTeam;
  int _loadNumber = 0;
  std::set<Guid> _changed;    // by the user, since the newest load began: its answer does not know of that
  std::string _markerShader;  // as the template has it
  RenderMode _renderMode = RenderMode::TransparentMode;
  bool _isRenderModeJustForUnderground = false;
  LogPtr _log;
};

}  // namespace plom
